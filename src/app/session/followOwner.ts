import { currentAccount } from "#data/account/account.ts"
import { accountSwitchStore, onOtherTabsOwner, readDbOwner } from "#data/account/accountSwitch.ts"
import { reloadPage } from "./saveBeforeLeaving.ts"

/** By then the other tab has cleared the database. */
const clearedMs = 1000

/**
 * All tabs share one database. When one of them signs out or lets somebody else in, the notes that
 * the others show are no longer in it, and nothing more can be written to them.
 */
export const followOwner = (): void =>
  onOtherTabsOwner(() => {
    setTimeout(() => {
      const isOurs = readDbOwner()?.id === currentAccount()?.user.id
      if (!isOurs || accountSwitchStore.getState().held) reloadPage()
    }, clearedMs)
  })
