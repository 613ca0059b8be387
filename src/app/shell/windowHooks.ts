/**
 * Functions of the window that native shells call. They exist from the start, but load their code
 * only when they are called, so browsers never load the rest of this folder.
 */
import { saveNow } from "#data/saving/saveNow.ts"
import { desktopBridge, inAppShell, inDesktopShell } from "#shared/lib/platform.ts"
import type { AccountHooks } from "./accountHooks.ts"

const install = (hooks: object): void => {
  Object.assign(globalThis, hooks)
}

const accountHookNames: readonly (keyof AccountHooks)[] = [
  "canUseAccount",
  "saveForClose",
  "prepareSignOut",
  "cancelSignOut",
  "endSession",
  "recheckSignOut",
  "finishSignOut",
]

const accountHook = (name: keyof AccountHooks) => async (argument: unknown) => {
  const { accountHooks } = await import("./accountHooks.ts")
  return (accountHooks[name] as (argument: unknown) => Promise<unknown>)(argument)
}

export const installAccountHooks = (): void => {
  if (!desktopBridge()?.signOut) return
  install({
    morviAccount: Object.fromEntries(accountHookNames.map(name => [name, accountHook(name)])),
  })
}

export const installShellHook = (): void => install({ morviShell: { saveNow } })

export const installDesktopNavigation = (): void => {
  if (!inDesktopShell()) return
  install({
    morviDesktopNavigate: async (request: unknown) =>
      (await import("./desktopNavigation.ts")).handleDesktopNavigate(request),
  })
}

export const loadShellBridge = async (): Promise<void> => {
  if (inAppShell()) (await import("./shellBridge.ts")).installShellBridge()
}
