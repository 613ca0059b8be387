/*
 * Makes a backup on demand and prints its place and contents, or the reason for a failure.
 */
import { statSync } from "node:fs"
import { resolve } from "node:path"
import { fail, readFolder } from "./settings.ts"
import { backUp } from "./store/backups.ts"
import { countAccounts, describeNotes } from "./store/dataFolder.ts"

const { dataDir, folder = "backups" } = readFolder()
const made = await backUp(dataDir, folder, 1).catch(({ message }: Error) =>
  fail(`No backup was made: ${message}`),
)
const notes = describeNotes(countAccounts(made))
/**
 * Equal device numbers mean one file system, so losing that disk would take the backup too.
 */
const place = statSync(made).dev === statSync(dataDir).dev ? "on the same disk, in" : "in"
console.log(`The backup of ${resolve(dataDir)}, with the ${notes}, is ${place} ${resolve(made)}`)
