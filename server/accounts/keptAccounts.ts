/**
 * A server that was restored from a backup lacks the accounts that were made since, and one that begins
 * anew lacks all, while their notes are still on devices. So each device keeps what it takes to make its
 * account again, and only the account's password makes use of it.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { checkPassword, hashByHint, passwordHint } from "./passwords.ts"

interface AccountIds {
  readonly id: string
  readonly name: string
  readonly spaceId: string
  readonly homeId: string
}

export interface KeptAccount extends AccountIds {
  /** Hashed. */
  readonly password: string
}

/** The account whose notes are on somebody's device. */
export interface DeviceAccount {
  readonly id: string
  /** By which its owner knows it. This server may have it by another one, or may have lost it. */
  readonly name: string
  /** Null when the password is another one. */
  readonly prove: (password: string) => Promise<KeptAccount | null>
}

/** Backups of any age have this id, of which devices see only the first digits. */
const keyOf = perStore(({ databaseId }) =>
  Buffer.from(hkdfSync("sha256", databaseId, "", "kept accounts", 32)),
)

const method = "aes-256-gcm"
const ivLength = 12
const tagLength = 16

const seal = (store: Store, account: KeptAccount): string => {
  const iv = randomBytes(ivLength)
  const cipher = createCipheriv(method, keyOf(store), iv)
  const text = cipher.update(JSON.stringify(account))
  const end = cipher.final()
  return Buffer.concat([iv, cipher.getAuthTag(), text, end]).toString("base64url")
}

/** For the device of somebody who is signed in: what this server can read, and what any other can. */
export const keepAccount = (store: Store, accountId: string): string | null => {
  const account = store.db
    .prepare<[string], Pick<KeptAccount, "id" | "name" | "password">>(
      "SELECT id, name, password FROM accounts WHERE id = ?",
    )
    .get(accountId)
  const [spaceId = ""] = spacesOfUser(store, accountId)
  const homeId = store.readRow("spaces", spaceId)?.home_object_id
  if (!account || typeof homeId !== "string") return null
  const { password, ...others } = account
  const ids: AccountIds = { ...others, spaceId, homeId }
  const open = JSON.stringify({ ...ids, hint: passwordHint(password) })
  return `${seal(store, { ...ids, password })}.${Buffer.from(open).toString("base64url")}`
}

/** Null when it is damaged, or from another server. */
const unseal = (store: Store, sealed: string): KeptAccount | null => {
  const bytes = Buffer.from(sealed, "base64url")
  const text = bytes.subarray(ivLength + tagLength)
  if (text.length === 0) return null
  try {
    const decipher = createDecipheriv(method, keyOf(store), bytes.subarray(0, ivLength))
    decipher.setAuthTag(bytes.subarray(ivLength, ivLength + tagLength))
    return JSON.parse(Buffer.concat([decipher.update(text), decipher.final()]).toString())
  } catch {
    return null
  }
}

const isUuid = (value: unknown): value is string =>
  typeof value === "string" && /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(value)

/** Anybody can have written this. */
const readOpen = (open: string): (AccountIds & { readonly hint: string }) | null => {
  const account = parseJsonText(Buffer.from(open, "base64url").toString())
  if (!isRecord(account)) return null
  const { id, name, spaceId, homeId, hint } = account
  const isSound = isUuid(id) && isUuid(spaceId) && isUuid(homeId)
  return isSound && typeof name === "string" && typeof hint === "string"
    ? { id, name, spaceId, homeId, hint }
    : null
}

export const findDeviceAccount = (store: Store, kept: string): DeviceAccount | null => {
  const [sealed = "", open = ""] = kept.split(".")
  const known = unseal(store, sealed)
  const account = known ?? readOpen(open)
  if (!account) return null
  const { id, name, spaceId, homeId } = account
  const here = store.db
    .prepare<[string], Pick<KeptAccount, "name" | "password">>(
      "SELECT name, password FROM accounts WHERE id = ?",
    )
    .get(id)
  if (here) {
    // Only when it got another one: each name has its own brake, and anybody can have written this one.
    const isNumbered = here.name.startsWith(name) && /^ \d+$/.test(here.name.slice(name.length))
    if (!isNumbered) return null
    const { password } = here
    const prove = async (given: string): Promise<KeptAccount | null> =>
      (await checkPassword(given, password)) ? { id, name, spaceId, homeId, password } : null
    return { id, name, prove }
  }
  const isTaken =
    store.readRow("users", id) ||
    store.readRow("spaces", spaceId) ||
    store.readRow("objects", homeId)
  if (isTaken) return null
  const prove = async (given: string): Promise<KeptAccount | null> => {
    if (known) return (await checkPassword(given, known.password)) ? known : null
    const password = "hint" in account ? await hashByHint(given, account.hint) : null
    return password === null ? null : { id, name, spaceId, homeId, password }
  }
  return { id, name, prove }
}
