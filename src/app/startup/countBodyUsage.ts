/*
 * Starts the count of body usage for one account and client. The user id and client name are read
 * once, here, while readiness, streams and the template test are functions that look at the stores
 * anew whenever they are called.
 */
import { cachedAccount, currentAccount } from "#data/account/account.ts"
import { startBodyUsage } from "#data/bodies/bodyUsage.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { syncDatabase } from "#data/sync/syncDatabase.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { clientKind, inDesktopShell, isMacPlatform } from "#shared/lib/platform.ts"

const clients: ReadonlySet<string> = new Set(["web", "pwa", "ios", "android", "app"])

const clientName = (): string => {
  if (inDesktopShell()) return isMacPlatform() ? "mac" : "windows"
  const kind = clientKind()
  // Keeps the names to a fixed list: a kind outside the set is counted as "other".
  return clients.has(kind) ? kind : "other"
}

/** Figures for the makers, so they must never be in anyone's way. */
export const countBodyUsage = (): void => {
  try {
    startBodyUsage({
      userId: (currentAccount() ?? cachedAccount())?.user.id ?? "",
      client: clientName(),
      // All three must hold; a sync status that is still undefined counts as not ready.
      ready: () =>
        outlineStore.getState().saveState !== "memory" &&
        syncDatabase.currentStatus.hasSynced === true &&
        isBrowserOnline(),
      streams: () => syncDatabase.currentStatus.syncStreams,
      isTemplate: id =>
        outlineStore.getState().objects.get(id)?.objectClassId === classIds.template,
    })
  } catch {}
}
