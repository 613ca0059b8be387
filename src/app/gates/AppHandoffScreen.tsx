/*
 * Covers the page while handOffStore holds a target in handedOff, and offers to open that target
 * in the desktop app again or to clear the field, which ends the overlay.
 */
import { AppWindow } from "lucide-react"
import { handOffStore, openInDesktopApp, setOpenInApp } from "#core/navigation/links/linkSharing.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { BlockingOverlay } from "./BlockingOverlay.tsx"
import { GateCard } from "./GateCard.tsx"

const titleId = "app-handoff-title"

const continueHere = (): void => handOffStore.setState({ handedOff: null })

export const AppHandoffScreen = () => {
  // translate is a plain function, so this hook is what ties the screen to the language.
  useLanguage()
  const target = useStateStore(handOffStore, ({ handedOff }) => handedOff)
  // Needed although the lazy wrapper checks the same field: the target may be cleared while this
  // component is still mounted, and the button below reads objectId and blockId from it.
  if (!target) return null
  return (
    <BlockingOverlay aria-labelledby={titleId}>
      <GateCard
        badge={<AppWindow aria-hidden className="size-6 text-muted-foreground" />}
        title={translate("appLinks.handoffTitle")}
        titleId={titleId}
        hint={translate("appLinks.handoffHint")}
        actions={
          <>
            <Button look="primary" size="lg" onClick={continueHere}>
              {translate("appLinks.continueInBrowser")}
            </Button>
            <Button size="lg" onClick={() => openInDesktopApp(target.objectId, target.blockId)}>
              {translate("appLinks.tryAgain")}
            </Button>
          </>
        }
      >
        <button
          type="button"
          className="order-last mt-3.5 self-center text-muted-foreground underline underline-offset-4 hover:text-foreground touch:min-h-11"
          onClick={() => {
            // Unlike the primary button, this also switches off opening in the app, then closes
            // the overlay in the same way.
            setOpenInApp(false)
            continueHere()
          }}
        >
          {translate("appLinks.alwaysBrowser")}
        </button>
      </GateCard>
    </BlockingOverlay>
  )
}
