import type { DeviceOwnerState } from "#exchange/serverTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { createListeners } from "#shared/lib/listeners.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { apiFetch } from "../api/apiClient.ts"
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

/**
 * Whether the device had no notes when the page was loaded. The owner is stored before the notes
 * arrive.
 */
export const isNewDevice = readDbOwner() === null

export const forgetDbOwner = dbOwner.remove

export const rememberDbOwner = (userId: string): void => {
  const user = currentAccount()?.user
  if (user?.id === userId) dbOwner.write(ownerOf({ ...user }))
  // Before 30 December 2026, this cookie held something from which the password can be guessed.
  writeCookie("plenk-os-account", "", "/api/auth/login")
}

/** Whether the notes on the device belong to this page's account. */
export const isDeviceOurs = (): boolean => readDbOwner()?.id === currentAccount()?.user.id

const leaving = createListeners()

/**
 * Registers a listener for the moment when somebody's notes leave the device, to remove other
 * things that name them.
 */
export const onNotesLeave = leaving.add
export const tellNotesLeave = leaving.tell

/**
 * Calls the listener when another tab has emptied the database or filled it for another account.
 */
export const onOtherTabsOwner = (listener: () => void): void =>
  onStoredElsewhere(ownerKey, listener)

/** The sentence on the sign-in card that says whose notes are on this device. */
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
    /**
     * Asks the server whether this is the password of the notes' owner, which opens the notes to
     * others as well.
     */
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
    // The server answers late when many passwords have been tried.
    { timeoutMs: password === undefined ? 15_000 : 60_000 },
  )
  if (!response.ok) throw new Error(`auth/device-owner ${response.status}`)
  return (await response.json()).state
}

/**
 * While `held` is set, opening the database waits, and a dialog asks what to do with the other
 * account's changes.
 */
export const accountSwitchStore = createStateStore<AccountSwitchHold>({ held: null })

let release: (() => void) | null = null

/** Resolves once the database may be emptied for the user. */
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
    pending = await countPending()
  } catch {}
  const record = readDbOwner()
  // Local storage may have lost the owner while the database still names one.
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
 * Ends the wait. The other account's changes are given up, unless they were `taken` into this one.
 * `discard` deletes what lies outside of the database.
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

/** Questions to the device's database that can be asked before it is opened for an account. */
export interface DatabaseProbe {
  init(): Promise<unknown>
  hasMetaTable(): Promise<boolean>
  owner(): Promise<string | null | undefined>
  queued(): Promise<number>
  hasSpacesTable(): Promise<boolean>
  hasSpace(): Promise<boolean>
}

/** Whether the account may use this database without anyone losing notes. */
export const canDatabaseServeAccount = async (
  probe: DatabaseProbe,
  userId: unknown,
): Promise<boolean> => {
  if (typeof userId !== "string" || !userId) return false
  try {
    await probe.init()
    const hasMeta = await probe.hasMetaTable()
    const owner = hasMeta ? await probe.owner() : null
    if (owner) return owner === userId
    const isNew = (await probe.hasSpacesTable()) ? !(await probe.hasSpace()) : !hasMeta
    return isNew && (await probe.queued()) === 0
  } catch {
    return false
  }
}
