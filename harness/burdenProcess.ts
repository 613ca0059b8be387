// One account and what it does, apart from those who watch what others notice of it.
import { burdens, openAccount } from "./burdens.ts"

const [name = "", server = ""] = process.argv.slice(2)
const address = JSON.parse(server)
await burdens[name]!(address, await openAccount(address, "Burden"))
process.exit()
