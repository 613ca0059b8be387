import { createRandom } from "../random.ts"
import { createAccount } from "../testClient.ts"
import { startTestServer } from "../testServer.ts"
import {
  brokenRows,
  brokenTrees,
  disagreement,
  lostWords,
  serverAccount,
  unrecordedRefusals,
} from "./checks.ts"
import { type Device, openTorturedDevice } from "./device.ts"
import { pause } from "./userActions.ts"
import { createWordLives, wordsIn } from "./wordLives.ts"

export interface RoundOptions {
  readonly seed: number
  readonly devices: number
  /** How long they write. */
  readonly seconds: number
  /** The longest way to the server, one direction; each device has its own. */
  readonly slowestMs: number
}

export interface RoundResult {
  readonly words: number
  /** Empty when all is well. */
  readonly faults: readonly string[]
}

const settleMs = 30_000

export const tortureRound = async (options: RoundOptions): Promise<RoundResult> => {
  const { seed, seconds, slowestMs } = options
  const random = createRandom(seed)
  const lives = createWordLives()
  const faults: string[] = []
  const server = await startTestServer({ place: "own process" })
  const devices: Device[] = []
  try {
    const account = await createAccount(server, `torture ${seed}`)
    for (let index = 0; index < options.devices; index++) {
      const device = await openTorturedDevice({
        name: "abcdefgh"[index]!,
        server,
        account,
        random: createRandom(seed * 1000 + index),
        lives,
        faults,
        delayMs: random.below(slowestMs + 1),
      })
      devices.push(device)
    }
    const end = Date.now() + seconds * 1000
    const breakServer = async () => {
      while (Date.now() < end) {
        await pause(random.below(seconds * 1000))
        if (Date.now() < end) await server.restart()
      }
    }
    await Promise.all([...devices.map(device => device.live(end)), breakServer()])

    // Its tables can be read only in this process.
    await server.restart("this process")
    for (const unended of await Promise.all(devices.map(device => device.calmDown()))) {
      faults.push(...unended)
    }
    const users = () => devices.flatMap(device => device.users)
    const limit = Date.now() + settleMs
    let difference = await disagreement(server.store!, users())
    while (difference && Date.now() < limit) {
      await pause(200)
      difference = await disagreement(server.store!, users())
    }
    if (difference) {
      const accounts = wordsIn(difference).slice(0, 3).map(lives.account)
      faults.push([`After ${settleMs / 1000} s of calm ${difference}`, ...accounts].join("\n"))
    }
    faults.push(
      ...brokenRows(server.store!),
      ...brokenTrees(users()),
      ...unrecordedRefusals(server.store!),
      ...lostWords(server.store!, lives).map(
        word => `${lives.account(word)}\n${serverAccount(server.store!, word)}`,
      ),
    )
    return { words: lives.expected().length, faults }
  } finally {
    await Promise.all(devices.map(device => device.close()))
    await server.close()
  }
}
