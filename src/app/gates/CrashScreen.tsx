import { useState } from "react"
import { saveNow } from "#data/saving/saveNow.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { reloadPage, saveThen } from "../session/saveBeforeLeaving.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

/** In the place of an application that can no longer draw itself. Its notes are still in memory. */
export const CrashScreen = () => {
  const [state, setState] = useState<"idle" | "saving" | "failed">("idle")
  const saveAndReload = async () => {
    setState("saving")
    if (!(await saveThen(saveNow, reloadPage))) setState("failed")
  }
  return (
    <GateWindow data-app-crashed="">
      <GateCard
        role="alert"
        title={translate("crash.message")}
        actions={
          <Button
            look="primary"
            size="lg"
            autoFocus
            disabled={state === "saving"}
            onClick={saveAndReload}
          >
            {translate(state === "saving" ? "crash.saving" : "crash.reload")}
          </Button>
        }
      >
        {state === "failed" && (
          <InlineAlert kind="error" className="mt-5">
            {translate("crash.saveFailed")}
          </InlineAlert>
        )}
      </GateCard>
    </GateWindow>
  )
}
