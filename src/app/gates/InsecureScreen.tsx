/**
 * Shown over plain http. Browsers don't store files for such pages, and lack other things that the
 * application needs, so its code isn't even loaded.
 */
import { createRoot } from "react-dom/client"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { applyLanguage } from "../startup/languageChoice.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

const InsecureScreen = () => {
  useLanguage()
  const address = `https://${location.hostname}/app/`
  return (
    <GateWindow data-gate="insecure">
      <GateCard
        isFirstPage
        title={translate("access.insecureTitle")}
        hint={translate("access.insecureHint", { address })}
      />
    </GateWindow>
  )
}

export const showInsecureScreen = (): void => {
  applyLanguage()
  document.getElementById("sign-in")?.remove()
  createRoot(document.getElementById("root")!).render(<InsecureScreen />)
}
