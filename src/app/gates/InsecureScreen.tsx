/**
 * Shown over plain http. Browsers don't store files for such pages, and lack other things that the
 * application needs, so its code isn't even loaded.
 */
import { createRoot } from "react-dom/client"
import { translate } from "#model/i18n/translate.ts"
import { applyLanguage } from "../startup/languageChoice.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

export const showInsecureScreen = (): void => {
  applyLanguage()
  document.getElementById("sign-in")?.remove()
  const address = `https://${location.hostname}/app/`
  createRoot(document.getElementById("root")!).render(
    <GateWindow data-gate="insecure">
      <GateCard
        title={translate("access.insecureTitle")}
        hint={translate("access.insecureHint", { address })}
      />
    </GateWindow>,
  )
}
