import { existsSync, readdirSync } from "node:fs"
import { dirname, join } from "node:path"
import Database from "better-sqlite3"
import { bodyLimits } from "#data/bodies/bodyDecisions.ts"
import { notesLetGo } from "#data/schema/transactionMarks.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { pause } from "#shared/lib/pause.ts"
import type { Random } from "../random.ts"
import { shareDatabase } from "../sharedDatabase.ts"
import { openClient, type PageOptions, type TestAccount, type TestClient } from "../testClient.ts"
import type { TestServer } from "../testServer.ts"
import { classActions } from "./classActions.ts"
import { fileActions } from "./fileActions.ts"
import { followMerge, noteActions } from "./noteActions.ts"
import { taskActions } from "./taskActions.ts"
import { templateActions } from "./templateActions.ts"
import { sitDown, type User } from "./user.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"
import { type UserAction, writingActions } from "./writingActions.ts"

/** A browser with one or two tabs, whose user writes while everything that can break does. */
export interface Device {
  readonly users: readonly User[]
  /** Writes and breaks things until the time is over. */
  live(untilMs: number): Promise<void>
  /** Does this among the rest. */
  act(action: UserAction): Promise<void>
  /** All that its database has to give back to a server that has lost it. */
  storedText(): string
  /** The same without what the server has taken, which goes once its answer is read. */
  receivedText(): string
  /** The ids of the rows that it has received. */
  receivedRows(): readonly string[]
  /** The lines that it had deleted, and won't tell a restored server of. */
  readonly untoldDeletions: ReadonlySet<string>
  /** The ids of the files that it has. */
  storedFiles(): readonly string[]
  /** Connects, and ends what is being done; answers what doesn't end. */
  calmDown(): Promise<readonly string[]>
  close(): Promise<void>
}

/** What became of one change that the server didn't simply take. */
export interface Refusal {
  readonly operationId: string
  readonly id: string
  readonly status: string
}

interface DeviceOptions {
  readonly name: string
  readonly server: TestServer
  readonly account: TestAccount
  readonly random: Random
  readonly lives: WordLives
  readonly faults: string[]
  readonly refusals: Refusal[]
  /** Words that somebody has written or put somewhere. */
  readonly written: Set<string>
  /** How long everything takes on its way to the server and back. */
  readonly delayMs: number
  /** What isn't done, by the names of the functions. */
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
 * Its tables can show older rows than it has received, and those are no longer anybody's. Refusals are the
 * server's own to note.
 */
const receivedTexts = [
  "SELECT data FROM ps_oplog WHERE row_type <> 'rejected_changes'",
  "SELECT data FROM ps_crud",
  "SELECT content || ifnull(props, '') FROM blocks WHERE id NOT IN (SELECT row_id FROM ps_oplog)",
]

interface UploadedChange {
  readonly table: string
  readonly data?: Readonly<Record<string, unknown>> & {
    readonly __before?: Readonly<Record<string, string>>
  }
}

const propertyIds = (definition: unknown): string[] =>
  JSON.parse(String(definition ?? "{}")).properties?.map(({ id }: { id: string }) => id) ?? []

/** What the notes said under the properties that these changes delete. */
const wordsOfDeletedProperties = (ops: readonly UploadedChange[]): string[] => {
  const deleted = ops.flatMap(({ table, data }) => {
    if (table !== "object_classes" || !data?.definition) return []
    const kept = propertyIds(data.definition)
    return propertyIds(data.__before?.definition).filter(id => !kept.includes(id))
  })
  return ops.flatMap(({ table, data }) => {
    if (table !== "objects" || !data?.properties) return []
    const before = JSON.parse(data.__before?.properties ?? "{}")
    return wordsIn(JSON.stringify(deleted.map(id => before[id])))
  })
}

/** At most so long do users wait before they go on to something else, or close the page. */
const patienceMs = 2000
/** The same for what the round asks for. */
const longPatienceMs = 5000
const calmMs = 60_000

interface LeftLine {
  readonly id: string
  readonly content: string
}

/** What a closed page has noted of the lines that it had yet to write. */
const leftLines = ({ data }: TestClient) =>
  data.leftWrites().flatMap(({ args }) => {
    const { upserts = [], seen = [] } = args as Record<"upserts" | "seen", readonly LeftLine[]>
    return upserts.map(({ id, content }) => ({
      id,
      words: wordsIn(content),
      before: wordsIn(seen.find(line => line.id === id)?.content ?? ""),
    }))
  })

/** Starts what the application starts with a page. */
const startPage = async ({ data }: TestClient) => {
  data.watchHeldRefresh()
  // The day that users write in, whose page comes before all other notes.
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
  const { name, server, account, random, lives, faults, refusals, written } = options
  const { delayMs, without } = options
  const users: User[] = []
  /** What ends the waits for a page that is gone. */
  const leavers = new Map<User, Set<() => void>>()
  /** What goes on in the background; its user does something else meanwhile. */
  const running = new Map<Promise<unknown>, string>()
  /** With more notes than it may hold, a device lets go of all that aren't on the screen. */
  const isCrowded = random.next() < 0.3
  let pages = 0
  let isOnline = true
  let isDiskFull = false
  let client: TestClient

  const untoldDeletions = new Set<string>()
  const onUpload: PageOptions["onUpload"] = (request, answer) => {
    const { ops, operationId } = JSON.parse(request)
    const { results, taken = [] } = JSON.parse(answer)
    // Words that were set aside may have come from a line that was deleted with that.
    if (results.some(({ status }: Refusal) => status === "conflict" || status === "rejected")) {
      for (const { op, id } of ops) if (op === "DELETE") untoldDeletions.add(id)
    }
    const lines = taken.map((row: { id: string }) => row.id)
    // Another tab can have filled one in after the user has looked.
    const applied = (_: unknown, index: number) => results[index]?.status === "applied"
    const deleted = wordsOfDeletedProperties(ops.filter(applied))
    if (deleted.length) lives.letGo(deleted, `${name} has deleted the property`)
    for (const [index, { op, table, id, data }] of ops.entries()) {
      const notYet = { status: lines.includes(id) ? "taken by others" : "not yet" }
      const { status, reason = "" } = results[index] ?? notYet
      const { __before: before = {}, base_version: version, ...values } = data
      const [old, words] = [before, values].map(each => wordsIn(JSON.stringify(each)).join(" "))
      // What is sent again to a restored server has a negative number.
      if (!/:-\d+$/.test(operationId)) for (const word of wordsIn(words!)) written.add(word)
      const place = table === "object_classes" ? (values.class_id ?? before.class_id ?? id) : id
      const what = `${op} ${table} ${place.slice(0, 8)} (${Object.keys(values).join(" ")})`
      const texts = `from version ${version}, ${old || "no word"} → ${words || "no word"}`
      lives.report(`${name} uploaded ${what} ${texts} as ${operationId}: ${status} ${reason}`)
      // A property can have come to the class in the moment of its deletion.
      if (op === "DELETE" && table === "object_classes" && status === "applied") {
        lives.letGo(wordsIn(JSON.stringify(before)), `${name} deletes the class`)
      }
      if (["conflict", "rejected"].includes(status)) refusals.push({ operationId, id, status })
    }
  }

  const onLoss = (since: number) => {
    if (read([notesLetGo(since)]).length === 0) return
    const deleted = `SELECT row_id FROM local_deletions WHERE type = 'blocks' AND op > ${since}`
    for (const id of read([deleted])) untoldDeletions.add(id)
  }

  const takeSeat = async (next: TestClient) => {
    client = next
    if (isCrowded) Object.assign(next.data.bodyLimits, { soft: 1, target: 0 })
    const page = `${name}${++pages}`
    for (const { id, words, before } of leftLines(next)) {
      const texts = `${before.join(" ") || "no word"} → ${words.join(" ") || "no word"}`
      lives.tell(words, `${page} finds left of block ${id.slice(0, 8)}: ${texts}`)
    }
    await startPage(next)
    users.push(sitDown(page, next, random, lives, faults))
  }
  /** The next page is of a version that has other tables. */
  const upgrade = () => {
    const db = new Database(client.databaseFile)
    db.exec("UPDATE local_meta SET value = '0' WHERE key IN ('schema_version', 'schema_hash')")
    db.close()
  }
  const openPage = async () => {
    // To open a database that is there takes no room, but here every write would fail.
    while (isDiskFull) await pause(50)
    if (users.length === 0 && !without.has(upgrade.name) && random.next() < 0.3) upgrade()
    await takeSeat(await client.reopen({ onUpload, onLoss, isOffline: !isOnline }))
  }

  const crash = async () => {
    const user = random.pick(users)
    user.crash()
    endPage(user, "kill")
    await pause(random.below(300))
  }
  const closeTab = async () => {
    const user = random.pick(users)
    user.tellUnsaved("closes the tab")
    endPage(user, "closeTab")
    await pause(random.below(300))
  }
  const endPage = (user: User, how: "kill" | "closeTab") => {
    lives.report(`${user.name} is gone`)
    users.splice(users.indexOf(user), 1)
    user.isGone = true
    user.client[how]()
    for (const end of leavers.get(user) ?? []) end()
    leavers.delete(user)
  }
  /** What a dead page has begun never ends. */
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
  /** As in a tunnel: nobody is told. */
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
    action: UserAction = pick(userActions),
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
  client = await openClient(server, account, { openDatabase, onUpload, onLoss })
  client.network.slowDown(delayMs)
  await takeSeat(client)

  return {
    users,
    live: async untilMs => {
      while (Date.now() < untilMs) {
        if (!users.length) await openPage()
        if (!isOnline && random.below(20) === 0) await goOnline()
        else if (isOnline && random.below(12) === 0) await pick(accidents)()
        else await Promise.all(users.map(user => actOnce(user)))
        await pause(random.below(100))
      }
    },
    act: async action => {
      if (users.length) await actOnce(random.pick(users), action, longPatienceMs)
    },
    storedText: () => read([...receivedTexts, "SELECT data FROM local_uploaded"]).join("\n"),
    receivedText: () => read(receivedTexts).join("\n"),
    receivedRows: () => read(["SELECT row_id FROM ps_oplog"]),
    untoldDeletions,
    storedFiles: () => {
      const folder = join(dirname(client.databaseFile), "plenk-os-assets")
      return existsSync(folder) ? readdirSync(folder) : []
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
        // Where there was no room for it, the page would wait for half a minute.
        await data.takeUpLeftWork()
        await data.flushSaves()
        data.retryFailedUploads()
      }
      return [...running.values()].map(what => `${what} has not ended after ${calmMs / 1000} s`)
    },
    close: async () => {
      for (const user of [...users]) endPage(user, "kill")
      await client.close()
    },
  }
}
