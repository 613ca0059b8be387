// Runs the requests of `burdens.ts` for one account in a process of its own, so that they don't
// slow down the accounts that are measured.
import { openAccount } from "./burdenRequests.ts"
import { burdens } from "./burdens.ts"

const [name = "", server = ""] = process.argv.slice(2)
const address = JSON.parse(server)
await burdens[name]!(address, await openAccount(address, "Burden"))
process.exit()
