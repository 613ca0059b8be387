import { resolve } from "node:path"
import { fail, readFolder } from "./settings.ts"
import { backUp } from "./store/backups.ts"

const { dataDir, folder = "backups" } = readFolder()
const made = await backUp(dataDir, folder).catch(({ message }: Error) =>
  fail(`No backup was made: ${message}`),
)
console.log(`The backup of ${resolve(dataDir)} is in ${resolve(made)}`)
