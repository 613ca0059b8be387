import { hasKeptCopy, isCachedAccountExpired, loginAddress } from "#data/account/account.ts"
import { ownerHint } from "#data/account/accountSwitch.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { desktopBridge } from "#shared/lib/platform.ts"
import { reloadPage } from "../session/saveBeforeLeaving.ts"
import { isSignInPage } from "../startup/signInPage.ts"
import type { GateResult } from "../startup/taskRunner.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

/** Says whose notes are on the device, so that nobody signs in to the wrong account by accident. */
const DeviceNotes = () => {
  if (hasKeptCopy()) {
    const isLocked = Boolean(desktopBridge()?.signOut)
    return (
      <div data-kept-copy="" className="mt-5">
        <InlineAlert kind="warning">
          {translate(isLocked ? "access.keptCopyLocked" : "access.keptCopy")}
        </InlineAlert>
      </div>
    )
  }
  const hint = ownerHint()
  return (
    hint && (
      <p data-owner-hint="" className="mt-5 rounded-lg bg-muted px-3.5 py-2.5">
        {hint}
      </p>
    )
  )
}

/**
 * Whether the browser refuses cookies. On the sign-in page that is certain: this card only appears
 * again after signing in if there is no cookie.
 */
const isCookieRefused = (): boolean => isSignInPage || !navigator.cookieEnabled

const LoginCard = () => (
  <GateCard
    data-login=""
    isFirstPage
    title={translate("access.loginTitle")}
    hint={translate("access.loginHint")}
    actions={
      <Button look="primary" size="lg" onClick={() => location.assign(loginAddress())}>
        {translate("access.loginOrRegister")}
      </Button>
    }
    footer={translate("access.loginMethodsHint")}
  >
    {isCookieRefused() && (
      <div data-cookie-refused="" className="mt-5">
        <InlineAlert kind="error">{translate("access.cookieRefused")}</InlineAlert>
      </div>
    )}
    <DeviceNotes />
  </GateCard>
)

const OfflineCard = () => {
  const isExpired = isCachedAccountExpired()
  return (
    <GateCard
      isFirstPage
      title={translate(isExpired ? "offlineLimits.trustExpiredTitle" : "access.offlineTitle")}
      hint={translate(isExpired ? "offlineLimits.trustExpiredHint" : "access.offlineHint")}
      actions={
        <Button look="primary" size="lg" onClick={reloadPage}>
          {translate("access.retry")}
        </Button>
      }
    />
  )
}

/** Shown instead of the application when it may not open. */
export const GateScreen = ({ gate }: GateResult) => {
  useLanguage()
  return (
    <GateWindow data-gate={gate}>{gate === "offline" ? <OfflineCard /> : <LoginCard />}</GateWindow>
  )
}
