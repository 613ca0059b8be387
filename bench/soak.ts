import { soak } from "../harness/soak.ts"
import { startTestServer } from "../harness/testServer.ts"
import { elapsed, type Figure } from "./figure.ts"

/** Fails unless all devices and the server hold the same in the end. */
export const run = async (): Promise<Figure[]> => {
  const server = await startTestServer()
  const operations = 50_000
  try {
    const ms = await elapsed(() => soak(server, { clients: 10, operations, seed: 7 }))
    return [
      { name: "operations by ten devices, until all are equal", value: ms, unit: "ms" },
      { name: "the same", value: (operations / ms) * 1000, unit: "/s" },
    ]
  } finally {
    await server.close()
  }
}
