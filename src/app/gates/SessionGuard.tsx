import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { accountSwitchStore } from "#data/account/accountSwitch.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useSessionExpiredToast } from "./useSessionExpiredToast.ts"

const AccountSwitchGuard = lazyComponent(
  async () => (await import("./AccountSwitchGuard.tsx")).AccountSwitchGuard,
)

/** Stands beside the application and speaks up when the account is not the one it should be. */
export const SessionGuard = () => {
  useSessionExpiredToast()
  const held = useStateStore(accountSwitchStore, state => state.held)
  return held && <AccountSwitchGuard held={held} />
}
