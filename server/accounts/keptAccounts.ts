/**
 * A server that was restored from a backup lacks the accounts that were made since, while their notes are
 * still on devices. So each device keeps what it takes to make its account again: only the server can
 * read it, and only the account's password makes use of it.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "./accounts.ts"

export interface KeptAccount {
  readonly id: string
  readonly name: string
  /** Hashed. */
  readonly password: string
  readonly spaceId: string
  readonly homeId: string
}

/** Backups of any age have this id, of which devices see only the first digits. */
const keyOf = perStore(({ databaseId }) =>
  Buffer.from(hkdfSync("sha256", databaseId, "", "kept accounts", 32)),
)

const method = "aes-256-gcm"
const ivLength = 12
const tagLength = 16

/** For the device of somebody who is signed in. */
export const keepAccount = (store: Store, accountId: string): string | null => {
  const account = store.db
    .prepare<[string], Pick<KeptAccount, "id" | "name" | "password">>(
      "SELECT id, name, password FROM accounts WHERE id = ?",
    )
    .get(accountId)
  const [spaceId = ""] = spacesOfUser(store, accountId)
  const homeId = store.readRow("spaces", spaceId)?.home_object_id
  if (!account || typeof homeId !== "string") return null
  const iv = randomBytes(ivLength)
  const cipher = createCipheriv(method, keyOf(store), iv)
  const text = cipher.update(JSON.stringify({ ...account, spaceId, homeId }))
  const end = cipher.final()
  return Buffer.concat([iv, cipher.getAuthTag(), text, end]).toString("base64url")
}

/** The account that the device had, if this server lacks it. */
export const findLostAccount = (store: Store, kept: string): KeptAccount | null => {
  const bytes = Buffer.from(kept, "base64url")
  const text = bytes.subarray(ivLength + tagLength)
  if (text.length === 0) return null
  let account: KeptAccount
  try {
    const decipher = createDecipheriv(method, keyOf(store), bytes.subarray(0, ivLength))
    decipher.setAuthTag(bytes.subarray(ivLength, ivLength + tagLength))
    const json = Buffer.concat([decipher.update(text), decipher.final()]).toString()
    account = JSON.parse(json) as KeptAccount
  } catch {
    // Damaged, or from another server.
    return null
  }
  const isThere = store.db.prepare("SELECT 1 FROM accounts WHERE id = ?").get(account.id)
  return isThere || store.readRow("spaces", account.spaceId) ? null : account
}
