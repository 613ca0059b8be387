import { existsSync, readdirSync } from "node:fs"
import { dirname, join } from "node:path"
import Database from "better-sqlite3"
import { bodyLimits } from "#data/bodies/bodyDecisions.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { pause } from "#shared/lib/pause.ts"
import type { Random } from "../random.ts"
import { shareDatabase } from "../sharedDatabase.ts"
import { openClient, type TestAccount, type TestClient } from "../testClient.ts"
import type { TestServer } from "../testServer.ts"
import { classActions } from "./classActions.ts"
import { fileActions } from "./fileActions.ts"
import { followMerge, noteActions } from "./noteActions.ts"
import { taskActions } from "./taskActions.ts"
import { templateActions } from "./templateActions.ts"
import { type Refusal, watchUploads } from "./uploadRecords.ts"
import { sitDown, type User } from "./user.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"
import {
  cutAndPaste,
  placeOf,
  type UserAction,
  writeOnIn,
  writingActions,
} from "./writingActions.ts"

/**
 * A browser with one or two tabs. Its users write while connections, pages, the disk and the server
 * fail.
 */
export interface Device {
  readonly users: readonly User[]
  /** All texts that this device could still send or show. */
  heldText(): string
  /** Writes and causes failures until the given time. */
  live(untilMs: number): Promise<void>
  /** Runs the action between the random ones. */
  act(action: UserAction): Promise<void>
  /** All texts in its database, which it could send back to a server that has lost them. */
  storedText(): string
  /** As `storedText`, without changes that the server has accepted and not sent back. */
  receivedText(): string
  /** The ids of the lines on this device, each followed by its text. */
  storedLines(): readonly string[]
  /** The ids of its files. */
  storedFiles(): readonly string[]
  /** Closes all pages, and opens one on a copy of the device. */
  copy(options: Parameters<TestClient["copy"]>[0]): Promise<TestClient>
  /** Goes online, and waits for all running actions. Returns those that don't end. */
  calmDown(): Promise<readonly string[]>
  close(): Promise<void>
}

interface DeviceOptions {
  readonly name: string
  readonly server: TestServer
  readonly account: TestAccount
  readonly random: Random
  readonly lives: WordLives
  readonly faults: string[]
  readonly refusals: Refusal[]
  /** Words that were written or moved since the last restore. */
  readonly written: Set<string>
  /** The delay of the connection in each direction. */
  readonly delayMs: number
  /** The device of which this one is a copy. */
  readonly original?: Device
  /** Called before the whole device crashes. */
  readonly beforeCrash: () => void
  /** The names of the actions and failures to leave out. */
  readonly without: ReadonlySet<string>
}

type Weighted<T extends (...args: never[]) => unknown> = readonly (readonly [T, number])[]

const userActions = [
  ...writingActions,
  ...noteActions,
  ...taskActions,
  ...classActions,
  ...templateActions,
  ...fileActions,
]

/**
 * The sources of received texts. The tables themselves may have older rows, which don't count.
 * Refused changes are written by the server itself.
 */
const receivedTexts = [
  "SELECT data FROM ps_oplog WHERE row_type <> 'rejected_changes'",
  "SELECT data FROM ps_crud",
  `SELECT content || ifnull(props, '') FROM blocks
  WHERE id NOT IN (SELECT row_id FROM ps_oplog WHERE row_type = 'blocks')`,
]

/** How long users wait for an action before they do something else or close the page. */
const patienceMs = 2000
/** The same for actions that the round asks for. */
const longPatienceMs = 5000
const calmMs = 60_000
/** Within this time another tab has written the last words of a closed one. A crash before that takes them. */
const takingOverMs = 1000
/** How much of local storage a crash may take. */
const longestLossMs = 10_000

interface UnfinishedLine {
  readonly id: string
  readonly content: string
}

/** The lines in a closed page's unfinished writes. */
const unfinishedLines = ({ data }: TestClient) =>
  data.unfinishedWrites().flatMap(({ args }) => {
    const { upserts = [], seen = [] } = args as Record<
      "upserts" | "seen",
      readonly UnfinishedLine[]
    >
    return upserts.map(({ id, content }) => ({
      id,
      words: wordsIn(content),
      before: wordsIn(seen.find(line => line.id === id)?.content ?? ""),
    }))
  })

/** Starts the things that the application starts with every page. */
const startPage = async ({ data }: TestClient) => {
  data.watchHeldRefresh()
  // The day in which the users write, whose page is loaded before all other notes.
  const day = addDays(todayString(), 1)
  await data.openWorkspace("", { day, noteInView: () => data.findDailyNote(day) ?? null })
  data.startRemoteRefresh()
  data.startCollapseSync()
  data.installTaskBlockSync()
  data.watchTaskLog()
  await data.loadTaskLog()
  data.startAssetUploads(data.readLocalAsset)
}

export const openTorturedDevice = async (options: DeviceOptions): Promise<Device> => {
  const { name, server, account, random, lives, faults } = options
  const { delayMs, without, beforeCrash } = options
  const users: User[] = []
  /** Functions that end the waiting for an action when its page is closed. */
  const leavers = new Map<User, Set<() => void>>()
  /** Running actions with their names. Their users do other things meanwhile. */
  const running = new Map<Promise<unknown>, string>()
  const justClosed = new Set<User>()
  /** With too many notes, a device drops all that aren't on the screen. */
  const isCrowded = random.next() < 0.3
  let pages = 0
  let isOnline = true
  let isDiskFull = false
  let isBeingCopied = false
  let opening: Promise<unknown> = Promise.resolve()
  let client: TestClient
  const onUpload = watchUploads(name, options)

  const takeSeat = async (next: TestClient) => {
    client = next
    if (isCrowded) Object.assign(next.data.bodyLimits, { soft: 1, target: 0 })
    const page = `${name}${++pages}`
    for (const { id, words, before } of unfinishedLines(next)) {
      const texts = `${before.join(" ") || "no word"} → ${words.join(" ") || "no word"}`
      lives.tell(words, `${page} finds unfinished of block ${id.slice(0, 8)}: ${texts}`)
    }
    await startPage(next)
    users.push(sitDown(page, next, random, lives, faults))
  }
  /** Pretends that the next page is of a version with other tables. */
  const upgrade = () => {
    const db = new Database(client.databaseFile)
    db.exec("UPDATE local_meta SET value = '0' WHERE key IN ('schema_version', 'schema_hash')")
    db.close()
  }
  const openPage = async () => {
    // Opening an existing database needs no space, but this simulation makes every write fail.
    while (isDiskFull || isBeingCopied) await pause(50)
    if (users.length === 0 && !without.has(upgrade.name) && random.next() < 0.3) upgrade()
    opening = client.reopen({ onUpload, isOffline: !isOnline }).then(takeSeat)
    await opening
  }

  const crash = async () => {
    const user = random.pick(users)
    user.crash()
    endPage(user, page => page.kill())
    await pause(random.below(300))
  }
  /** The whole browser ends, and brings back a local storage that is some seconds old. */
  const crashBrowser = async () => {
    beforeCrash()
    const storedAt = Date.now() - random.below(longestLossMs)
    for (const user of justClosed) user.crash()
    for (const user of [...users]) {
      user.crash()
      endPage(user, page => page.crash(storedAt))
    }
  }
  /**
   * Nobody cuts a line within a second after writing in it in two tabs. By then both show all of its words, and
   * before, some would go into the version history.
   */
  const fastestCutMs = 1500
  let switchedAt = 0
  const nextAction = (): UserAction => {
    const action = pick(userActions)
    const isTooFast = action === cutAndPaste && Date.now() < switchedAt + fastestCutMs
    return isTooFast ? nextAction() : action
  }
  /** Writes in one tab, and at once goes on in the same line in the other one. */
  const switchTab = async () => {
    const [first, second] = random.next() < 0.5 ? users : users.toReversed()
    const place = first && placeOf(first)
    if (!place || !second || place.part !== "notes") return
    const { objectId, id } = place
    await actOnce(second, ({ data }) => data.openNote(objectId))
    await actOnce(first, user => writeOnIn(user, objectId, id), 0)
    if (random.next() < 0.7) first.client.lookAway()
    await pause(random.below(600))
    if (!second.isGone) await actOnce(second, user => writeOnIn(user, objectId, id), 0)
    switchedAt = Date.now()
  }
  const closeTab = async () => {
    const user = random.pick(users)
    user.tellUnsaved("closes the tab")
    endPage(user, page => page.closeTab())
    justClosed.add(user)
    setTimeout(() => justClosed.delete(user), takingOverMs)
    await pause(random.below(300))
  }
  const endPage = (user: User, end: (page: TestClient) => void) => {
    lives.report(`${user.name} is gone`)
    users.splice(users.indexOf(user), 1)
    user.isGone = true
    end(user.client)
    for (const leave of leavers.get(user) ?? []) leave()
    leavers.delete(user)
  }
  /** Also ends when the page is closed, as the work of a dead page never does. */
  const whileOpen = (user: User, work: Promise<unknown>) => {
    const ends = leavers.get(user) ?? new Set()
    leavers.set(user, ends)
    return new Promise<unknown>((resolve, reject) => {
      const end = () => resolve(undefined)
      ends.add(end)
      work.then(resolve, reject).finally(() => ends.delete(end))
    })
  }

  const goOffline = async () => {
    isOnline = false
    for (const user of users) user.client.goOffline()
  }
  const goOnline = async () => {
    isOnline = true
    client.network.restore()
    await Promise.all(users.map(user => user.client.goOnline()))
  }
  /** Cuts the connection without telling the page, as in a tunnel. */
  const loseConnection = async () => {
    client.network.cut()
    await pause(random.below(500))
    client.network.restore()
  }
  const loseAnswer = async () => {
    await Promise.race([client.network.loseAnswerTo("/api/sync/upload"), pause(2000)])
    client.network.restore()
  }
  const fillDisk = async () => {
    isDiskFull = true
    setTimeout(() => {
      isDiskFull = false
    }, random.below(1000))
  }
  const openTab = async () => {
    if (users.length < 2) await openPage()
  }
  const read = (queries: readonly string[]): readonly string[] => {
    const db = new Database(client.databaseFile, { readonly: true })
    const texts = queries.flatMap(sql => db.prepare<[], string>(sql).pluck().all())
    db.close()
    return texts
  }
  const accidents: Weighted<() => Promise<unknown>> = [
    [goOffline, 3],
    [loseConnection, 3],
    [loseAnswer, 2],
    [fillDisk, 1],
    [crash, 3],
    [crashBrowser, 2],
    [closeTab, 3],
    [openTab, 3],
  ]

  const pick = <T extends (...args: never[]) => unknown>(all: Weighted<T>): T => {
    const items = all.filter(([{ name }]) => !without.has(name))
    let at = random.next() * items.reduce((sum, [, weight]) => sum + weight, 0)
    return items.find(([, weight]) => (at -= weight) < 0)![0]
  }

  const actOnce = async (
    user: User,
    action: UserAction = nextAction(),
    patience = random.below(patienceMs),
  ) => {
    const what = `${user.name}: ${action.name}`
    const work = whileOpen(
      user,
      followMerge(user).then(() => action(user)),
    )
      .catch(error => {
        const isExpected = isDiskFull || String(error).includes("disk is full")
        const text = error instanceof Error ? error.stack : String(error)
        if (!isExpected) faults.push(`${what} failed: ${text}`)
      })
      .finally(() => running.delete(work))
    running.set(work, what)
    await Promise.race([work, pause(patience)])
  }

  const shared = shareDatabase()
  const openDatabase: typeof shared = options => {
    const opened = shared(options)
    const { database } = opened
    const write = database.writeTransaction.bind(database)
    database.writeTransaction = async (...args) => {
      if (isDiskFull) throw new Error("the disk is full")
      return write(...args)
    }
    return opened
  }
  const page = { openDatabase, onUpload }
  const { original } = options
  client = original ? await original.copy(page) : await openClient(server, account, page)
  client.network.slowDown(delayMs)
  await takeSeat(client)

  const storedText = () => read([...receivedTexts, "SELECT data FROM local_uploaded"]).join("\n")

  return {
    users,
    heldText: () => {
      const screens = users.flatMap(({ data }) => {
        const { objects, trees } = data.outlineStore.getState()
        return [
          ...objects.values(),
          ...[...trees.values()].flatMap(({ blocks }) => [...blocks.values()]),
        ]
      })
      const storage = client.data.safeLocalStorage()!
      const stored = Array.from({ length: storage.length }, (_, at) =>
        storage.getItem(storage.key(at)!),
      )
      return [storedText(), JSON.stringify(screens), ...stored].join("\n")
    },
    live: async untilMs => {
      while (Date.now() < untilMs) {
        // A copy of the device may close the new page at once.
        while (!users.length) await openPage()
        if (!isOnline && random.below(20) === 0) await goOnline()
        else if (isOnline && random.below(12) === 0) await pick(accidents)()
        else if (users.length > 1 && random.below(4) === 0) await switchTab()
        else await Promise.all(users.map(user => actOnce(user)))
        await pause(random.below(100))
      }
    },
    act: async action => {
      if (users.length) await actOnce(random.pick(users), action, longPatienceMs)
    },
    storedText,
    receivedText: () => read(receivedTexts).join("\n"),
    storedLines: () => read(["SELECT id || content || ifnull(props, '') FROM blocks"]),
    storedFiles: () => {
      const folder = join(dirname(client.databaseFile), "plenk-os-assets")
      return existsSync(folder) ? readdirSync(folder) : []
    },
    copy: async copyOptions => {
      isBeingCopied = true
      await opening
      for (const user of [...users]) {
        user.tellUnsaved("closes the tab")
        endPage(user, page => page.closeTab())
      }
      lives.report(`${name} is copied`)
      return client.copy(copyOptions).finally(() => {
        isBeingCopied = false
      })
    },
    calmDown: async () => {
      isDiskFull = false
      if (!users.length) await openPage()
      for (const { data } of users) {
        Object.assign(data.bodyLimits, bodyLimits)
        data.setEditing(null)
      }
      await goOnline()
      await Promise.race([Promise.all(running.keys()), pause(calmMs)])
      for (const { data } of users) {
        // Repeats writes that have failed for lack of space; the page itself would only do that
        // after half a minute.
        await data.finishAllWrites()
        await data.flushSaves()
        data.retryFailedUploads()
      }
      return [...running.values()].map(what => `${what} has not ended after ${calmMs / 1000} s`)
    },
    close: async () => {
      for (const user of [...users]) endPage(user, page => page.kill())
      await client.close()
    },
  }
}
