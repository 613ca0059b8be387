import { randomBytes } from "node:crypto"
import { resolve } from "node:path"
import Database from "better-sqlite3"
import { nameKey } from "#exchange/serverTerms.ts"
import { computeHash } from "./accounts/passwordHashes.ts"
import { fail, readFolder } from "./settings.ts"
import { databaseIn } from "./store/dataFolder.ts"

const { dataDir, folder: name = "" } = readFolder()
const password = randomBytes(9).toString("base64url")
const hash = computeHash(password)
try {
  const db = new Database(databaseIn(dataDir), { fileMustExist: true, timeout: 10_000 })
  const change = db.transaction(() => {
    const account = db
      .prepare("SELECT id FROM accounts WHERE name_key = ?")
      .pluck()
      .get(nameKey(name))
    if (!account) fail(`There is no account named “${name}” in ${resolve(dataDir)}.`)
    db.prepare("UPDATE accounts SET password = ? WHERE id = ?").run(hash, account)
    // Signs out all devices, also those of somebody who knew the old password.
    db.prepare("DELETE FROM sessions WHERE account_id = ?").run(account)
  })
  change.immediate()
} catch (error) {
  fail(`The password was not changed in ${resolve(dataDir)}: ${(error as Error).message}`)
}
console.log(`The new password of “${name}” is ${password}`)
