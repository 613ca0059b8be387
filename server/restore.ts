/*
 * Puts a backup into the data folder from the command line: the arguments give both folders,
 * `restore` does the work, and the printed text says what is left to do.
 */
import { resolve } from "node:path"
import { fail, readFolder } from "./settings.ts"
import { restore } from "./store/backups.ts"
import { countAccounts, describeNotes, restoreCommand } from "./store/dataFolder.ts"

const { dataDir, folder } = readFolder()
if (folder === undefined) fail(`Which backup? ${restoreCommand(dataDir)}`)
/**
 * `fail` ends the process, so past this line the restore has succeeded.
 */
const { earlier, olderPasswords } = await restore(folder!, dataDir, 1).catch(({ message }: Error) =>
  fail(`The backup was not restored: ${message}`),
)
/**
 * Counted after the restore, so it describes what the folder holds now.
 */
const notes = describeNotes(countAccounts(dataDir))
console.log(`The backup, with the ${notes}, is now in ${resolve(dataDir)}
Start the server with that folder. Devices bring back what came after the backup,
once people have signed in there again.`)
if (olderPasswords.length > 0) {
  console.log(`These accounts have the password again that they had before: ${olderPasswords.map(name => `“${name}”`).join(", ")}
If somebody else may know it, give them a new one before you start the server: npm run password -- --data-dir "${resolve(dataDir)}" "<name>"`)
}
if (earlier) console.log(`What was there before is in ${resolve(earlier)}`)
