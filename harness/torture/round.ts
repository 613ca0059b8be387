import { dayMs } from "#model/dates/dayMath.ts"
import { pause } from "#shared/lib/pause.ts"
import { createRandom } from "../random.ts"
import { createAccount } from "../testClient.ts"
import { startTestServer } from "../testServer.ts"
import {
  brokenRows,
  brokenTrees,
  disagreement,
  failedPackages,
  filesOnlyOnServer,
  missingFiles,
  orphans,
  ownConflicts,
  unrecordedRefusals,
  watchVersions,
} from "./checks.ts"
import { type Device, openTorturedDevice } from "./device.ts"
import {
  dugUpWords,
  latestVersion,
  lostWords,
  onlyOnServer,
  returnedWords,
  serverAccount,
  serverText,
  settledPlaces,
} from "./foundWords.ts"
import { continueImport, moveIn } from "./movingIn.ts"
import { clearDraft, shortenList, writeDraft, writeList } from "./noteActions.ts"
import { takeLostIds } from "./stranger.ts"
import { makeDayTemplate } from "./templateActions.ts"
import type { Refusal } from "./uploadRecords.ts"
import { createWordLives, wordsIn } from "./wordLives.ts"

interface RoundOptions {
  readonly seed: number
  readonly devices: number
  /** How long the devices write. */
  readonly seconds: number
  /** The longest delay to the server in one direction. Each device has its own. */
  readonly slowestMs: number
  /** The probability that the server comes back with an older copy of its data. */
  readonly restores?: number
  /** Names of actions to leave out, so that a known fault doesn't hide others. */
  readonly without?: readonly string[]
}

interface RoundResult {
  readonly words: number
  /** Empty if the round has succeeded. */
  readonly faults: readonly string[]
}

/**
 * The time in which all devices must agree. It grows with the delay, which counts for every
 * transaction.
 */
const settleMsFor = (slowestMs: number) => 60_000 + slowestMs * 200

export const tortureRound = async (options: RoundOptions): Promise<RoundResult> => {
  const { seed, seconds, slowestMs, restores = 0.3 } = options
  const without = new Set(options.without)
  const random = createRandom(seed)
  const lives = createWordLives()
  const faults: string[] = []
  const refusals: Refusal[] = []
  const written = new Set<string>()
  const devices: Device[] = []
  const server = await startTestServer({ place: "own process" })
  try {
    watchVersions(server.database)
    const account = await createAccount(server, `torture ${seed}`)
    const { id: stranger } = await createAccount(server, "Mallory")
    const open = async (index: number, original?: Device) => {
      const device = await openTorturedDevice({
        name: "abcdefghijklmnopqrstuvwxyz"[index]!,
        server,
        account,
        random: createRandom(seed * 1000 + index),
        lives,
        faults,
        refusals,
        written,
        delayMs: random.below(slowestMs + 1),
        beforeCrash: () => {
          const held = devices.map(each => each.heldText())
          lives.bury([serverText(server.database, devices), ...held].join("\n"))
        },
        ...(original && { original }),
        without,
      })
      devices.push(device)
      return device
    }
    const first = await open(0)
    // A template for daily notes, so that all devices begin the day with the same empty line.
    if (!without.has("makeDayTemplate") && random.next() < 0.3) {
      await makeDayTemplate(first.users[0]!)
    }
    const end = Date.now() + seconds * 1000
    /** The other devices join later, some of them when there are many notes already. */
    const join = async (index: number) => {
      await pause(random.below(index * seconds * 100))
      const isCopy = !without.has("copy") && random.next() < 0.2
      await (await open(index, isCopy ? random.pick(devices) : undefined)).live(end)
    }
    let wasRestored = false
    let places: ReturnType<typeof settledPlaces> = new Map()
    let restoredAt = 0
    const lostFiles = new Set<string>()
    const restart = () => server.restart()
    /** Replaces the server's data by a somewhat older copy. */
    const restore = async () => {
      const author = random.pick(devices)
      let draft = ""
      const drafting = author.act(async user => {
        draft = await writeDraft(user)
      })
      const lists = new Map<Device, string>()
      const listing = devices.map(device =>
        device.act(async user => {
          lists.set(device, await writeList(user))
        }),
      )
      await Promise.all([drafting, ...listing])
      const goBack = await server.backUp()
      lives.report("the server's data are copied")
      // After this the copy may be the only place that still has the moved line.
      if (draft) await author.act(user => clearDraft(user, draft))
      // The copy can only learn of these deletions from the device. Mostly the old server learns of
      // them too.
      const shortening = [...lists].map(([device, id]) => device.act(user => shortenList(user, id)))
      if (random.next() < 0.8) await Promise.all(shortening)
      await pause(random.below(seconds * 500))
      const clockBehindMs = random.next() < 0.3 ? random.below(2 * dayMs) : 0
      const keepsMemory = !clockBehindMs && random.next() < 0.5
      await goBack(
        (db, copy) => {
          const lost = onlyOnServer(db, copy, devices, lives)
          lives.letGo(lost, "was lost with the server that alone had it")
          places = settledPlaces(db, copy, devices, returnedWords(db, places, written, restoredAt))
          restoredAt = latestVersion(db)
          written.clear()
          for (const id of filesOnlyOnServer(db, devices)) lostFiles.add(id)
          if (without.has("takeLostIds") || random.next() < 0.5) return
          const taken = takeLostIds(db, copy, { stranger, random })
          lives.report(`a stranger has taken ${taken} ids that the copy lacks`)
        },
        { clockBehindMs, keepsMemory },
      )
      const how = keepsMemory ? "and goes on as before" : `and is ${clockBehindMs} ms behind`
      lives.report(`the server has the data of the copy ${how}`)
      lives.dig()
      wasRestored = true
      // The records of these refusals were lost with the server.
      refusals.length = 0
    }
    const breakServer = async () => {
      while (Date.now() < end) {
        await pause(random.below(seconds * 1000))
        const accident = random.next() < restores ? restore : restart
        if (Date.now() < end && !without.has(accident.name)) await accident()
      }
    }
    const moves = !without.has("moveIn") && random.next() < 0.3
    const bringLibrary = () => (moves ? moveIn(server, account, lives, random.below(20)) : null)
    const others = Array.from({ length: options.devices - 1 }, (_, index) => join(index + 1))
    await Promise.all([first.live(end), ...others, breakServer(), bringLibrary()])

    // In the same process, so that its tables can be read.
    await server.restart("this process")
    await continueImport(server, account)
    const store = server.store!
    const unended = await Promise.all(devices.map(device => device.calmDown()))
    const users = devices.flatMap(device => device.users)
    const settleMs = settleMsFor(slowestMs)
    const limit = Date.now() + settleMs
    let difference = await disagreement(store, users)
    while (difference && Date.now() < limit) {
      await pause(200)
      difference = await disagreement(store, users)
    }
    if (difference) {
      const accounts = wordsIn(difference).slice(0, 3).map(lives.account)
      faults.push([`After ${settleMs / 1000} s of calm ${difference}`, ...accounts].join("\n"))
    }
    const lost = lostWords(store, lives)
    const returned = returnedWords(store.db, places, written, restoredAt)
    faults.push(
      ...unended.flat(),
      ...brokenRows(store),
      ...orphans(store),
      ...failedPackages(store, wasRestored),
      ...(await missingFiles(store, users, lostFiles)),
      ...brokenTrees(users),
      ...unrecordedRefusals(store, refusals),
      ...ownConflicts(store).map(fault => {
        const accounts = wordsIn(fault).map(
          word => `${lives.account(word)}\n${serverAccount(store, word)}`,
        )
        return [fault, ...accounts].join("\n")
      }),
      ...dugUpWords(store, lives).map(
        word =>
          `${word} came back after a crash. ${lives.account(word)}\n${serverAccount(store, word)}`,
      ),
      ...[...returned.keys()].map(
        word =>
          `${word} came back or stands twice. ${lives.account(word)}\n${serverAccount(store, word)}`,
      ),
      ...lost.map(word => `${lives.account(word)}\n${serverAccount(store, word)}`),
    )
    return { words: lives.expected().length, faults }
  } finally {
    await Promise.all(devices.map(device => device.close()))
    await server.close()
  }
}
