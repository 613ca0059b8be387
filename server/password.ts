/** Gives an account a new password, or makes the account if there is none of that name. */
import { randomBytes, randomUUID } from "node:crypto"
import { resolve } from "node:path"
import Database from "better-sqlite3"
import { maxNameLength, nameKey } from "#exchange/serverTerms.ts"
import { computeHash } from "./accounts/passwordHashes.ts"
import { fail, readFolder } from "./settings.ts"
import { databaseIn } from "./store/dataFolder.ts"

const { dataDir, folder = "" } = readFolder()
const name = folder.trim()
const key = nameKey(name)
if (key === "") fail("Name the account: npm run password -- Ann")
if (key.length > maxNameLength) fail(`A name has at most ${maxNameLength} characters.`)
const password = randomBytes(9).toString("base64url")
const hash = computeHash(password)

/** Returns whether the account is new. Its first notes come from the server when somebody signs in. */
const setPassword = (db: Database.Database): boolean => {
  const account = db.prepare("SELECT id FROM accounts WHERE name_key = ?").pluck().get(key)
  if (!account) {
    db.prepare(
      "INSERT INTO accounts (id, name, name_key, password, created_at) VALUES (?, ?, ?, ?, ?)",
    ).run(randomUUID(), name, key, hash, new Date().toISOString())
    return true
  }
  db.prepare("UPDATE accounts SET password = ? WHERE id = ?").run(hash, account)
  // Signs out all devices, also those of somebody who knew the old password.
  db.prepare("DELETE FROM sessions WHERE account_id = ?").run(account)
  return false
}

try {
  const db = new Database(databaseIn(dataDir), { fileMustExist: true, timeout: 10_000 })
  const isNew = db.transaction(setPassword).immediate(db)
  console.log(
    isNew
      ? `“${name}” is a new account in ${resolve(dataDir)}. Its password is ${password}`
      : `The new password of “${name}” is ${password}`,
  )
} catch (error) {
  fail(`The password was not changed in ${resolve(dataDir)}: ${(error as Error).message}`)
}
