import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { useSaveAndReload } from "../session/useSaveAndReload.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

/** In the place of the whole application. */
export const CrashScreen = () => {
  const { isSaving, hasFailed, saveAndReload } = useSaveAndReload()
  return (
    <GateWindow data-app-crashed="">
      <GateCard
        role="alert"
        title={translate("crash.title")}
        hint={translate("crash.message")}
        actions={
          <Button look="primary" size="lg" disabled={isSaving} onClick={saveAndReload}>
            {translate(isSaving ? "crash.saving" : "crash.reload")}
          </Button>
        }
      >
        {hasFailed && (
          <InlineAlert kind="error" className="mt-5">
            {translate("crash.saveFailed")}
          </InlineAlert>
        )}
      </GateCard>
    </GateWindow>
  )
}

/** In the place of one screen; the frame around it still works. */
export const RouteCrash = () => {
  const { isSaving, hasFailed, saveAndReload } = useSaveAndReload()
  return (
    <InlineAlert
      kind="error"
      title={translate("crash.title")}
      action={
        <Button disabled={isSaving} onClick={saveAndReload}>
          {translate(isSaving ? "crash.saving" : "crash.reload")}
        </Button>
      }
    >
      {translate(hasFailed ? "crash.saveFailed" : "crash.message")}
    </InlineAlert>
  )
}
