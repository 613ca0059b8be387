// The server of a test that wants to kill it.
import { startServer } from "../server/startServer.ts"

const { url, port } = await startServer(JSON.parse(process.argv[2]!))
process.send?.({ url, port })
process.on("disconnect", () => process.exit())
