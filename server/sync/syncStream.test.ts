/*
 * Runs the sync service against a real store in a temporary folder and checks what devices end up
 * with. Streams are read straight from `sync.lines`, without a socket, by a simulated device that
 * applies each line, compares checksums and shows its rows only at a complete checkpoint. A device
 * outlives its connections: it names its positions when it connects again, so tests can break off
 * and resume. Streams advance only when a test asks for the next line, which lets writes fall at a
 * chosen point between two lines. Each test gets its own store, service and account in the shared
 * variables.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { deserialize } from "bson"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createRandom } from "../../harness/random.ts"
import { createAccount } from "../accounts/accounts.ts"
import { nextTurn } from "../fairness/turns.ts"
import { openStore, type Store } from "../store/openStore.ts"
import { createSyncService, type SyncService } from "./syncService.ts"

let folder: string
let store: Store
let sync: SyncService
let userId: string
let spaceId: string

const newAccount = (name: string) => {
  const { id } = createAccount(store, { name, password: "" }, "en")!
  return {
    id,
    spaceId: store.db
      .prepare("SELECT id FROM spaces WHERE created_by = ?")
      .pluck()
      .get(id) as string,
  }
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "morvi-"))
  store = openStore(folder)
  // Several tests wait for the line that an idle stream sends, so the keep-alive is far below the
  // default of 20 seconds.
  sync = createSyncService(store, { keepAliveMs: 50 })
  const account = newAccount("Ann")
  userId = account.id
  spaceId = account.spaceId
})

afterEach(() => {
  // The service goes first, since its timer and its commit listener use the store.
  sync.close()
  store.close()
  rmSync(folder, { recursive: true })
})

interface BucketInfo {
  bucket: string
  checksum: number
  count: number
  priority: number
}
interface Op {
  op: "PUT" | "REMOVE" | "MOVE"
  object_type: string
  object_id: string
  checksum: number
  data: string
}

/** A device that stores what it receives, and checks each complete checkpoint as the sync client does. */
const createDevice = () => {
  // Stays over reconnects. `after` is the position up to which a bucket was received, kept as the
  // text that the server sent.
  const buckets = new Map<string, { rows: Map<string, string>; checksum: number; after: string }>()
  const bucketOf = (name: string) => {
    const known = buckets.get(name) ?? { rows: new Map(), checksum: 0, after: "0" }
    buckets.set(name, known)
    return known
  }
  // The checksums of the newest checkpoint. A diff replaces just the buckets that it names, and
  // the others keep their earlier value.
  const expected = new Map<string, number>()
  const priorities = new Map<string, number>()
  const expect = (list: BucketInfo[]) => {
    for (const { bucket, checksum, priority } of list) {
      expected.set(bucket, checksum)
      // Cuts off what stands before the first colon, so tests can ask for "body:note". A name
      // without a colon stays whole, since -1 + 1 is 0.
      priorities.set(bucket.slice(bucket.indexOf(":") + 1), priority)
    }
  }
  // What a user of the device would see. Rows that arrive between two complete checkpoints aren't
  // in it yet.
  let shown = new Map<string, string>()

  const take = (line: Buffer): string => {
    const message = deserialize(line)
    const kind = Object.keys(message)[0]!
    if (kind === "checkpoint") expect(message.checkpoint.buckets)
    if (kind === "checkpoint_diff") expect(message.checkpoint_diff.updated_buckets)
    if (kind === "data") {
      const bucket = bucketOf(message.data.bucket)
      // Each line has to begin exactly where the last one of its bucket ended, also after a
      // reconnect. Otherwise operations would be skipped unnoticed.
      if (bucket.after !== message.data.after) throw new Error("The line leaves a gap")
      for (const op of message.data.data as Op[]) {
        const key = `${op.object_type}/${op.object_id}`
        if (op.op === "PUT") bucket.rows.set(key, op.data)
        if (op.op === "REMOVE") bucket.rows.delete(key)
        // Counts for a MOVE as well, though it changes no row. The sum wraps at 32 bits:
        // 4294967295 + 2 gives 1.
        bucket.checksum = (bucket.checksum + op.checksum) % 2 ** 32
      }
      bucket.after = message.data.next_after
    }
    if (kind === "checkpoint_complete") {
      // A bucket that was announced but sent no data is created here with checksum 0, so it passes
      // only if the server expects 0, too.
      for (const [name, checksum] of expected) {
        if (bucketOf(name).checksum !== checksum) throw new Error(`Wrong checksum of ${name}`)
      }
      // A new map, so later lines can't change what is shown. If two buckets hold the same row,
      // the one that the device got to know last wins.
      shown = new Map([...buckets.values()].flatMap(({ rows }) => [...rows]))
    }
    return kind
  }

  return {
    rows: () => shown,
    priorities,
    // Sorted by character code, so "Home" comes before titles in lower case.
    titles: () =>
      [...shown]
        .filter(([key]) => key.startsWith("objects/"))
        .map(([, row]) => JSON.parse(row).title as string)
        .sort(),
    // The positions are fixed by this call, but the service reads the request only at the first
    // `next`. Each body is asked for with priority 0, the most urgent.
    connect: (bodies: readonly string[] = [], user = userId, expiresAt = Date.now() + 60_000) => {
      const abort = new AbortController()
      const request = {
        buckets: [...buckets].map(([name, { after }]) => ({ name, after })),
        streams: {
          subscriptions: bodies.map(object_id => ({
            stream: "object_body",
            parameters: { object_id },
            override_priority: 0,
          })),
        },
      }
      // Operation 0 counts as present on the server, so only the positions in the request can
      // reveal a loss. Without `signedOut`, the stream ends by its own signal or by the token's
      // expiry.
      const grant = { userId: user, expiresAt, known: { lastOp: 0, wasHere: true } }
      const lines = sync.lines(grant, JSON.stringify(request), {
        signal: abort.signal,
        pace: { size: () => Infinity },
        drop: () => abort.abort(),
      })
      const iterator = lines[Symbol.asyncIterator]()
      const next = async () => {
        const { done, value } = await iterator.next()
        return done ? "end" : take(value)
      }
      return {
        next,
        // Begins with the next line, so a checkpoint that was already taken doesn't count, and a
        // second call waits for another one. If the stream ends first, the result is "end" and not
        // an error.
        until: async (wanted: string) => {
          let kind = await next()
          while (kind !== wanted && kind !== "end") kind = await next()
          return kind
        },
        // Aborting comes first: `return` has to queue behind a `next` that is still waiting. It
        // then runs the generator's `finally`, which gives back the counted memory.
        close: async () => {
          abort.abort()
          await iterator.return?.()
        },
      }
    },
  }
}

/**
 * The title is the id unless `columns` names another, since the spread comes last. Tests therefore
 * compare titles with ids.
 */
const writeObject = (id: string, columns: Record<string, string | number | null> = {}) =>
  store.writeRow("objects", { id, space_id: spaceId, title: id, class_id: "RootPage", ...columns })
const writeBlock = (id: string, objectId: string, columns: Record<string, string | null> = {}) =>
  store.writeRow("blocks", {
    id,
    space_id: spaceId,
    object_id: objectId,
    content: "[]",
    ...columns,
  })

test("a device resumes where it was, and loses what was deleted meanwhile", async () => {
  for (const id of ["a", "b", "c"]) writeObject(id)
  const device = createDevice()
  const first = device.connect()
  await first.until("checkpoint_complete")
  expect(device.titles()).toEqual(["Home", "a", "b", "c"])
  await first.close()

  // Three ways to go: into the trash, purged, and removed from the store. The device keeps the
  // first and has to drop the other two.
  writeObject("a", { deleted_at: "2026-01-01" })
  writeObject("b", { purged_at: "2026-01-01" })
  store.removeRow("objects", "c")
  writeObject("d")
  const second = device.connect()
  await second.until("checkpoint_complete")
  // A note in the trash stays on the device.
  expect(device.titles()).toEqual(["Home", "a", "d"])
  // Purging takes the row from devices, but the store still has it.
  expect(store.readRow("objects", "b")?.title).toBe("b")

  writeObject("b")
  await second.until("checkpoint_complete")
  expect(device.titles()).toEqual(["Home", "a", "b", "d"])
  await second.close()
})

test("what is written while a stream looks up thousands of notes arrives, too", async () => {
  writeObject("a")
  const device = createDevice()
  // The 4001 subscriptions stay below the 10,000 that a request may hold, and keep the stream busy
  // before its first line.
  const stream = device.connect(["a", ...Array.from({ length: 4000 }, (_, index) => `${index}`)])
  let isLookedUp = false
  // Not awaited, so that the loop below can write while the stream is still looking up the notes.
  const checkpoint = stream.next().then(() => {
    isLookedUp = true
  })
  let written = 0
  while (!isLookedUp) {
    writeBlock(`line ${written++}`, "a")
    // Gives the stream its chance to go on. Without a pause the loop would never see `isLookedUp`
    // change.
    await nextTurn("Ben")
  }
  await checkpoint
  await stream.until("checkpoint_complete")
  // The last block may have been written after the first checkpoint was fixed. Then a second one
  // has to bring it.
  if (!device.rows().has(`blocks/line ${written - 1}`)) await stream.until("checkpoint_complete")
  expect([...device.rows().keys()].filter(key => key.startsWith("blocks/line"))).toHaveLength(
    written,
  )
  await stream.close()
})

test("a row of any length arrives, and one that can't be read holds up no others", async () => {
  writeObject("a")
  // Three bytes for each character in UTF-8, so 18 million bytes in all.
  const text = "字".repeat(6_000_000)
  writeBlock("long", "a", { content: text })
  writeBlock("cut", "a")
  writeBlock("next", "a")
  // Spoils only the stored operation of "cut", while its row in `blocks` stays as it was.
  store.db
    .prepare(
      "UPDATE ops SET entry = zeroblob(18000000) WHERE op_id = (SELECT stream_op FROM blocks WHERE id = 'cut')",
    )
    .run()
  const device = createDevice()
  const stream = device.connect(["a"])
  await stream.until("checkpoint_complete")
  const rows = device.rows()
  // Compared before `expect`, so that a failure doesn't print millions of characters.
  expect(JSON.parse(rows.get("blocks/long") ?? "{}").content === text).toBe(true)
  // Reaching this point also shows that the checksums agree although "cut" is missing, since the
  // device would have thrown.
  expect([rows.has("blocks/cut"), rows.has("blocks/next")]).toEqual([false, true])
  await stream.close()
})

test("a row that changes during the download is never missing in between", async () => {
  writeObject("a")
  const device = createDevice()
  const stream = device.connect()
  await stream.next()
  // Falls between the stream's first line and the completed checkpoint. The old version is
  // outdated by then, and the device must not show a state without the row.
  writeObject("a", { title: "changed" })
  await stream.until("checkpoint_complete")
  expect(device.titles()).toEqual(["Home", "changed"])
  await stream.close()
})

test("a block that changes its note leaves the old body and comes with the new one", async () => {
  for (const id of ["from", "to"]) writeObject(id)
  writeBlock("block", "from")
  const [source, target] = [createDevice(), createDevice()]
  const streams = [source.connect(["from"]), target.connect(["to"])]
  for (const stream of streams) await stream.until("checkpoint_complete")
  expect([source, target].map(device => device.rows().has("blocks/block"))).toEqual([true, false])
  writeBlock("block", "to")
  // Both sides need a new checkpoint: one to lose the block, the other to get it.
  for (const stream of streams) await stream.until("checkpoint_complete")
  expect([source, target].map(device => device.rows().has("blocks/block"))).toEqual([false, true])
  for (const stream of streams) await stream.close()
})

test("only the first text of a note may come before the uploads of a device", async () => {
  writeObject("note")
  writeBlock("first", "note")
  const device = createDevice()
  const stream = device.connect(["note"])
  await stream.until("partial_checkpoint_complete")
  expect(device.priorities.get("body:note")).toBe(0)
  await stream.until("checkpoint_complete")
  writeBlock("second", "note")
  await stream.until("checkpoint_complete")
  // The device still asks for priority 0, but once it has the first text, the body falls back to
  // the default of 3. A new connection that already names the bucket gets 3 as well.
  expect(device.priorities.get("body:note")).toBe(3)
  await stream.close()
  const next = device.connect(["note"])
  await next.until("checkpoint_complete")
  expect(device.priorities.get("body:note")).toBe(3)
  await next.close()
})

test("another user's rows stay away, even when asked for by id", async () => {
  writeObject("private")
  writeBlock("secret", "private")
  const stranger = newAccount("Ben")
  const device = createDevice()
  const stream = device.connect(["private", "unknown"], stranger.id)
  await stream.until("checkpoint_complete")
  expect(device.titles()).toEqual(["Home"])
  expect(device.rows().has("blocks/secret")).toBe(false)
  // Asked for before the write, so the stream is already waiting. If the foreign block woke it,
  // another line would come before the keep-alive.
  const waiting = stream.next()
  writeBlock("edited", "private")
  expect(await waiting).toBe("token_expires_in")
  await stream.close()
})

test("a body that was asked for before its object existed arrives with it", async () => {
  const device = createDevice()
  const stream = device.connect(["later"])
  await stream.until("checkpoint_complete")
  // One commit for both rows, so the next checkpoint has to bring the note and its body together.
  store.transaction(() => {
    writeObject("later")
    writeBlock("first", "later")
  })
  await stream.until("checkpoint_complete")
  expect(device.rows().has("blocks/first")).toBe(true)
  await stream.close()
})

test("a write checkpoint comes at once, also when no row changed, and again on reconnect", async () => {
  const device = createDevice()
  const stream = device.connect()
  await stream.until("checkpoint_complete")
  // Starts to wait before the number is given, so that the stream has to be woken by it.
  const waiting = stream.until("checkpoint_diff")
  sync.writeCheckpoints.next(userId)
  expect(await waiting).toBe("checkpoint_diff")
  await stream.close()
})

test("a write checkpoint wakes no one else's streams", async () => {
  const stranger = newAccount("Ben")
  const stream = createDevice().connect([], stranger.id)
  await stream.until("checkpoint_complete")
  const waiting = stream.next()
  sync.writeCheckpoints.next(userId)
  expect(await waiting).toBe("token_expires_in")
  await stream.close()
})

test("write checkpoints rise over restarts and clocks set back, and seldom cost a write", () => {
  // Only `Date` is faked. Real timers go on, and the clock stands still within each round.
  vi.useFakeTimers({ toFake: ["Date"] })
  const numbers: number[] = []
  const written = () => store.db.prepare("SELECT total_changes()").pluck().get() as number
  try {
    // The second round starts a day back. It goes on from the stored limit, which lies 1000 above
    // the number that was written last, so no number comes twice.
    for (const clock of ["2126-05-02", "2126-05-01", "2126-05-03"]) {
      vi.setSystemTime(clock)
      const before = written()
      for (let device = 0; device < 500; device++) numbers.push(sync.writeCheckpoints.next(userId))
      // 500 numbers fit into one reservation of 1000, so a round needs a single write to `meta`.
      expect(written() - before).toBeLessThan(3)
      sync.close()
      sync = createSyncService(store, { keepAliveMs: 50 })
    }
  } finally {
    // Also after a failure, or the following tests would run with the faked date.
    vi.useRealTimers()
  }
  // Equal only if the numbers rise strictly: a duplicate would shorten the right side, and a step
  // back would change its order.
  expect(numbers).toEqual([...new Set(numbers)].sort((a, b) => a - b))
  // A server that was set up anew only has the clock to number by.
  expect(numbers.at(-1)! - Date.parse("2126-05-03")).toBeLessThan(1000)
})

test("a device that asks for write checkpoints without end can't raise them ahead of the clock", async () => {
  let number = 0
  // About 1000 numbers come at once, then one a millisecond. So 2500 take some 1.5 seconds, and
  // the last is about 1000 ahead of the clock; `next` alone could run ahead by nearly 2500.
  for (let count = 0; count < 2500; count++) number = await sync.writeCheckpoints.give(userId)
  expect(number - Date.now()).toBeLessThan(1500)
})

test("an idle stream tells the life of its token and ends with it", async () => {
  const stream = createDevice().connect([], userId, Date.now() + 120)
  await stream.until("checkpoint_complete")
  expect(await stream.next()).toBe("token_expires_in")
  // A stream that outlived its token would never return "end", and the test would run into its
  // time limit.
  expect(await stream.until("end")).toBe("end")
})

test("a failed transaction leaves no trace in the stream", async () => {
  const device = createDevice()
  const stream = device.connect()
  await stream.until("checkpoint_complete")
  expect(() =>
    store.transaction(() => {
      writeObject("gone")
      throw new Error("no")
    }),
  ).toThrow("no")
  store.transaction(() => {
    writeObject("kept")
    try {
      // The error is caught inside the outer transaction, which therefore still commits "kept".
      store.transaction(() => {
        writeObject("undone")
        throw new Error("no")
      })
    } catch {
      // Only the inner transaction is undone.
    }
  })
  await stream.until("checkpoint_complete")
  expect(device.titles()).toEqual(["Home", "kept"])
  await stream.close()
})

test("slow devices that break off and resume end up with exactly the server's rows", async () => {
  for (let seed = 1; seed <= 20; seed++) {
    // The seed fixes the course of events, so a failing round can be repeated.
    const { below } = createRandom(seed)
    const objects = [0, 1, 2, 3].map(n => `${seed}-${n}`)
    for (const id of objects) writeObject(id)
    const device = createDevice()
    let stream = device.connect(objects)
    for (let step = 0; step < 150; step++) {
      // Only twelve ids for 150 steps, so the same blocks are rewritten, moved between notes,
      // deleted and created again.
      const block = `${seed}-block-${below(12)}`
      const act = below(10)
      // Of ten values, 0 to 3 write, 4 puts into the trash, 5 removes, 6 reconnects and 7 to 9
      // read one line. A 4 for a block that doesn't exist falls through to the removal. The step
      // in the content tells an outdated version from the latest.
      if (act < 4) writeBlock(block, objects[below(4)]!, { content: `[${step}]` })
      else if (act < 5 && store.readRow("blocks", block)) {
        store.writeRow("blocks", { ...store.readRow("blocks", block)!, deleted_at: "2026" })
      } else if (act < 6) store.removeRow("blocks", block)
      else if (act < 7) {
        // Often breaks off in the middle of a checkpoint. The device keeps the lines that it has
        // and resumes behind them.
        await stream.close()
        stream = device.connect(objects)
      } else await stream.next()
    }
    await stream.close()
    // The old stream could still complete a checkpoint from before the last writes. A new one
    // starts from the present state.
    stream = device.connect(objects)
    await stream.until("checkpoint_complete")
    // Blocks in the trash leave the device, unlike notes. The dash in the pattern keeps seed 1
    // apart from seed 11.
    const alive = store.db
      .prepare("SELECT id, content FROM blocks WHERE deleted_at IS NULL AND id LIKE ? ORDER BY id")
      .all(`${seed}-%`)
    const held = [...device.rows()]
      .filter(([key]) => key.startsWith("blocks/"))
      .map(([key, row]) => ({ id: key.slice(7), content: JSON.parse(row).content }))
      .sort((a, b) => (a.id < b.id ? -1 : 1))
    expect(held).toEqual(alive)
    await stream.close()
  }
})
