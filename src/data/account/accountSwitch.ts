import type { DeviceOwnerState } from "#exchange/serverTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { createListeners } from "#shared/lib/listeners.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { apiFetch } from "../api/apiClient.ts"
import { pendingAssetCount, refusedAssetCount } from "../assets/uploadState.ts"
import { onStoredElsewhere, storedJson, writeCookie } from "../prefs/localValues.ts"
import { type AccountUser, accountLabel, currentAccount } from "./account.ts"

/** The account whose notes the device database holds. */
type DbOwner = AccountUser

const ownerOf = (user: Readonly<Record<string, unknown>>): DbOwner => {
  const text = (value: unknown) => (typeof value === "string" ? value : null)
  return {
    id: String(user.id),
    displayName: text(user.displayName),
    email: text(user.email),
    phone: text(user.phone),
  }
}

const ownerKey = "plenk-os:db-owner"

const dbOwner = storedJson(ownerKey, (value): DbOwner | null =>
  isRecord(value) && typeof value.id === "string" ? ownerOf(value) : null,
)

export const readDbOwner = (): DbOwner | null => dbOwner.read()

/** Whether the page has found nobody's notes on the device. Their owner is known before they are there. */
export const isNewDevice = readDbOwner() === null

export const forgetDbOwner = dbOwner.remove

export const rememberDbOwner = (userId: string): void => {
  const user = currentAccount()?.user
  if (user?.id === userId) dbOwner.write(ownerOf({ ...user }))
  // Earlier versions have left something there by which the password can be guessed.
  writeCookie("plenk-os-account", "", "/api/auth/login")
}

/** Whether the notes on the device are those of this page's account. */
export const isDeviceOurs = (): boolean => readDbOwner()?.id === currentAccount()?.user.id

const leaving = createListeners()

/** Runs when somebody's notes leave the device: whatever names them there goes as well. */
export const onNotesLeave = leaving.add
export const tellNotesLeave = leaving.tell

/** Runs when another tab has emptied the database, or filled it for somebody. */
export const onOtherTabsOwner = (listener: () => void): void =>
  onStoredElsewhere(ownerKey, listener)

/** Reminds the person at the sign-in card whose notes are on this device. */
export const ownerHint = (): string | null => {
  const owner = readDbOwner()
  if (!owner) return null
  const account = accountLabel(owner) ?? translate("sessionGuard.unknownAccount")
  return translate("sessionGuard.loginOwnerHint", { account })
}

/**
 * What to do with a database when `userId` opens it: `owner` is the account it belongs to, null
 * when nothing names one; `pending` counts its unsent changes, null when they cannot be counted.
 */
export const switchDecision = ({
  owner,
  userId,
  pending,
}: {
  owner: string | null
  userId: string
  pending: number | null
}): "keep" | "hold" | "clear" => {
  if (owner === userId) return "keep"
  const mayLose = pending === null ? owner !== null : pending > 0
  return mayLose ? "hold" : "clear"
}

export interface AccountSwitchHold {
  readonly held: {
    readonly owner: DbOwner | null
    readonly pending: number | null
    /** The server has lost the owner's account, and these may be the last copies of the notes. */
    readonly isLost: boolean
    /** Whether somebody may have the notes, by the password of their owner. */
    readonly prove: (password: string) => Promise<DeviceOwnerState>
  } | null
}

const askForOwner = async (id: string, password?: string): Promise<DeviceOwnerState> => {
  const response = await apiFetch(
    "/api/auth/device-owner",
    {
      method: "POST",
      credentials: "same-origin",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ id, password }),
    },
    // The server lets a password wait when many have been tried.
    { timeoutMs: password === undefined ? 15_000 : 60_000 },
  )
  if (!response.ok) throw new Error(`auth/device-owner ${response.status}`)
  return (await response.json()).state
}

/** While held, the open waits and the guard asks what to do with the other account's changes. */
export const accountSwitchStore = createStateStore<AccountSwitchHold>({ held: null })

let release: (() => void) | null = null

/** Resolves once the database may be cleared for the user. */
export const holdAccountSwitch = async (
  ownerId: string,
  userId: string,
  countPending: () => Promise<number>,
): Promise<void> => {
  if (ownerId === userId) return
  let pending: number | null = null
  let isLost = false
  try {
    isLost = ownerId !== "" && (await askForOwner(ownerId)) === "lost"
    pending = (await countPending()) + pendingAssetCount() + refusedAssetCount()
  } catch {}
  const record = readDbOwner()
  // The record in local storage may be gone while the database still names its owner.
  const owner = ownerId || record?.id || null
  if (!isLost && switchDecision({ owner, userId, pending }) !== "hold") return
  reporter.breadcrumb("account-switch", "held: unuploaded changes from another account", {
    pending: pending ?? -1,
  })
  await new Promise<void>(resolve => {
    release = resolve
    accountSwitchStore.setState({
      held: {
        owner: record?.id === ownerId ? record : null,
        pending,
        isLost,
        prove: password => askForOwner(owner ?? "", password),
      },
    })
  })
}

/**
 * The user gives the other account's changes up, unless they are `taken` into this one; `discard` drops
 * what lies outside the database.
 */
export const releaseAccountSwitch = async (
  discard: () => unknown,
  { taken = false }: { readonly taken?: boolean } = {},
): Promise<void> => {
  const { held } = accountSwitchStore.getState()
  const goOn = release
  if (!held || !goOn) return
  release = null
  try {
    await discard()
  } catch (error) {
    release = goOn
    throw error
  }
  forgetDbOwner()
  if (!taken) {
    reporter.reportWarning("换账号时放弃了上一个账号没上传的改动", { pending: held.pending ?? -1 })
  }
  accountSwitchStore.setState({ held: null })
  goOn()
}

/** Looks into the device database without opening it for anyone. */
export interface DatabaseProbe {
  init(): Promise<unknown>
  hasMetaTable(): Promise<boolean>
  owner(): Promise<string | null | undefined>
  queued(): Promise<number>
  hasSpacesTable(): Promise<boolean>
  hasSpace(): Promise<boolean>
}

/** Whether an account could take this database over without anybody losing anything. */
export const canDatabaseServeAccount = async (
  probe: DatabaseProbe,
  userId: unknown,
  countQueuedAssets: () => number,
): Promise<boolean> => {
  if (typeof userId !== "string" || !userId) return false
  try {
    await probe.init()
    const hasMeta = await probe.hasMetaTable()
    const owner = hasMeta ? await probe.owner() : null
    if (owner) return owner === userId
    const isNew = (await probe.hasSpacesTable()) ? !(await probe.hasSpace()) : !hasMeta
    return isNew && (await probe.queued()) === 0 && countQueuedAssets() === 0
  } catch {
    return false
  }
}
