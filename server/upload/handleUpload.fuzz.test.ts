/*
 * Tests upload handling through simulated devices that share one test store, checking for lost
 * text, broken block trees and slow uploads. `play` draws random actions from a seed, commits
 * after each one and syncs only now and then, so devices act on outdated rows. It notes every word
 * written and every word a device had in view when it overwrote or deleted it; any other word must
 * still be findable on the server at the end. The remaining tests build large uploads and check
 * how their cost grows with size, or how much processor time a single step of the handler takes.
 */
import { expect, test } from "vitest"
import { growsTooFast } from "../../harness/growth.ts"
import { createRandom } from "../../harness/random.ts"
import {
  type Columns,
  openTestStore,
  SimulatedDevice,
  type TestStore,
  textContent,
} from "../../harness/simulatedDevice.ts"
import type { Row } from "../store/buckets.ts"
import { uploadSteps } from "./handleUpload.ts"

const rowsOf = (server: TestStore, sql: string): Row[] =>
  server.store.db.prepare<[], Row>(sql).all()

/**
 * Checks the live blocks: each needs an object that isn't purged (one in the trash will do), a
 * live parent in the same object and part if it names one, and a way up that ends.
 */
const expectWholeTrees = (server: TestStore): void => {
  const objects = new Set(
    rowsOf(server, "SELECT id FROM objects WHERE purged_at IS NULL").map(({ id }) => id),
  )
  const blocks = new Map(
    rowsOf(server, "SELECT * FROM blocks WHERE deleted_at IS NULL").map(row => [row.id, row]),
  )
  for (const block of blocks.values()) {
    expect(objects.has(String(block.object_id)), `the object of ${block.id}`).toBe(true)
    const parent = blocks.get(String(block.parent_id))
    if (block.parent_id !== null) {
      expect(parent, `the parent of ${block.id}`).toMatchObject({
        object_id: block.object_id,
        part: block.part,
      })
    }
    // A way without a loop visits each block at most once. With 3 blocks the checks see 0, 1 and
    // 2; a fourth visit sees 3 and fails, so a loop ends the test instead of running forever.
    let steps = 0
    for (let at: Row | undefined = block; at; at = blocks.get(String(at.parent_id))) {
      expect(steps++, `a way up from ${block.id}`).toBeLessThan(blocks.size)
    }
  }
}

/** All texts that a person can still find: in notes, conflicts and refused changes. */
const findableText = (server: TestStore): string =>
  [
    "SELECT content AS text FROM blocks WHERE deleted_at IS NULL",
    "SELECT changes AS text FROM conflicts",
    "SELECT payload AS text FROM rejected_changes",
  ]
    .flatMap(sql => rowsOf(server, sql).map(({ text }) => String(text)))
    .join("\n")

/**
 * Devices write, move, delete, trash and merge without waiting for each other. A text may only disappear
 * if the device that removed it had received it.
 */
const play = (server: TestStore, seed: number, steps: number): void => {
  const random = createRandom(seed)
  const pick = <T>(items: readonly T[]): T | undefined => random.pick(items)
  const devices = ["a", "b", "c", "d"].map(name => new SimulatedDevice(server, name))
  const written = new Set<string>()
  // Words that a device had in its own rows when it replaced or deleted them. Only these may be
  // gone at the end.
  const letGo = new Set<string>()
  // Shared by all devices, for ids and words alike, so two devices can't create the same id by
  // accident.
  let count = 0
  const write = () => {
    // The closing bracket matters for the search at the end: without it, 1.2 would also be found
    // inside 1.20.
    const word = `<${seed}.${++count}>`
    written.add(word)
    return word
  }
  // Call this for each block whose text an action gives up. The words count as let go even if the
  // server refuses the change.
  const seen = (block: Row) => {
    for (const word of String(block.content).match(/<[\d.]+>/g) ?? []) letGo.add(word)
  }
  const blocksOf = (device: SimulatedDevice, test: (row: Row) => boolean = () => true) =>
    [...(device.rows.get("blocks")?.values() ?? [])].filter(test)
  const notesOf = (device: SimulatedDevice) =>
    [...(device.rows.get("objects")?.values() ?? [])].filter(row => row.class_id === "RootIdea")
  // The root comes before its descendants, as far as this device knows them. Lines that others
  // have added below are missing.
  const subtreeOf = (device: SimulatedDevice, root: Row): Row[] => [
    root,
    ...blocksOf(device, row => row.parent_id === root.id).flatMap(row => subtreeOf(device, row)),
  ]

  const actions: Record<string, (device: SimulatedDevice) => void> = {
    note: device => {
      const id = `n${++count}`
      device.note(id, pick(["Plan", "Idea", "List"])!, { class_id: "RootIdea" })
      device.block(`b${++count}`, id, write())
    },
    block: device => {
      const parent = pick(blocksOf(device))
      const note = pick(notesOf(device))
      if (parent && random.next() < 0.7) {
        device.block(`b${++count}`, String(parent.object_id), write(), { parent_id: parent.id })
      } else if (note) device.block(`b${++count}`, note.id, write())
    },
    type: device => {
      const block = pick(blocksOf(device))
      if (!block) return
      seen(block)
      device.type(block.id, write())
    },
    // Writes in a note whose rows the device has dropped.
    typeUnheld: device => {
      const block = pick(blocksOf(device))
      if (!block) return
      seen(block)
      device.insert("blocks", block.id, { ...block, content: textContent(write()) })
    },
    move: device => {
      const block = pick(blocksOf(device))
      const target = pick(blocksOf(device))
      if (!block || !target) return
      const moved = subtreeOf(device, block)
      // A target inside the moved branch, or the moved block itself, would make the branch its own
      // ancestor.
      if (moved.some(({ id }) => id === target.id)) return
      // Only nine sort keys are possible, a0 to a8, so blocks often share one.
      device.update("blocks", block.id, { parent_id: target.id, sort_key: `a${count % 9}` })
      // Each block stores its own object, so the descendants have to be named too, not just the
      // block whose parent changes.
      for (const { id } of moved) device.update("blocks", id, { object_id: target.object_id! })
    },
    delete: device => {
      const block = pick(blocksOf(device))
      if (!block) return
      // Reversed, so that children are removed before their parents.
      for (const row of subtreeOf(device, block).reverse()) {
        seen(row)
        device.remove("blocks", row.id)
      }
    },
    // Puts a note into the trash or takes it out again. No words are let go, since `findableText`
    // also reads the blocks of trashed notes.
    trash: device => {
      const note = pick(notesOf(device))
      if (!note) return
      const at = note.deleted_at === null ? new Date().toISOString() : null
      device.update("objects", note.id, { deleted_at: at })
    },
    deleteNote: device => {
      const note = pick(notesOf(device).filter(({ deleted_at: at }) => at !== null))
      if (!note) return
      for (const block of blocksOf(device, row => row.object_id === note.id)) {
        seen(block)
        // Drops the block from the device's rows only. The upload names just the note, and
        // deleting its lines is left to the server.
        device.rows.get("blocks")!.delete(block.id)
      }
      device.remove("objects", note.id)
    },
    // Lets no words go, because a merge has to keep all the text. The removal, the new heading,
    // the moved lines and the redirect are committed as one atomic change.
    merge: device => {
      device.sync()
      const live = notesOf(device).filter(({ deleted_at: at }) => at === null)
      const [source, target] = [pick(live), pick(live)]
      if (!source || !target || source === target) return
      const heading = `b${++count}`
      device.remove("objects", source.id).block(heading, target.id, "merged")
      for (const { id, parent_id: parent } of blocksOf(
        device,
        row => row.object_id === source.id,
      )) {
        // Top-level lines go below the heading. Others keep their parent, which moves along with
        // them.
        device.update("blocks", id, { object_id: target.id, parent_id: parent ?? heading })
      }
      device.insert("object_redirects", source.id, { target_id: target.id })
      device.commit({ atomic: true })
    },
    sync: device => {
      device.sync()
      expectWholeTrees(server)
    },
  }
  // Weights for the draw: unlisted actions count once, which makes 23 entries in all, so `block`
  // is drawn in about 5 of 23 steps.
  const names = Object.keys(actions).flatMap(name =>
    Array<string>({ block: 5, type: 5, move: 4, delete: 2, sync: 2 }[name] ?? 1).fill(name),
  )
  for (let step = 0; step < steps; step++) {
    const device = pick(devices)!
    actions[pick(names)!]!(device)
    device.commit()
  }
  for (const device of devices) device.sync()
  expectWholeTrees(server)
  const text = findableText(server)
  expect([...written].filter(word => !letGo.has(word) && !text.includes(word))).toEqual([])
}

test.each([1, 2, 3, 4])("four devices at once lose nothing and break no tree (%i)", seed => {
  const server = openTestStore()
  try {
    play(server, seed, 400)
  } finally {
    server.close()
  }
})

test("one large upload takes no longer than many small ones", () => {
  const removeAll = (count: number) => {
    const server = openTestStore()
    const device = new SimulatedDevice(server, "a").note("n", "Note")
    for (let row = 1; row <= count; row++) {
      // Row 23 goes below b20, while multiples of ten stay at the top. Rows 1 to 9 must too, as
      // there is no b0.
      const parent: Columns = row % 10 ? { parent_id: `b${row - (row % 10)}` } : {}
      device.block(`b${row}`, "n", `${row}`, row > 10 ? parent : {})
    }
    for (let row = 1; row <= count; row++) device.type(`b${row}`, "new")
    device.commit()
    // Counts down because each child has a higher number than its parent.
    for (let row = count; row > 0; row--) device.remove("blocks", `b${row}`)
    const results = device.upload()
    server.close()
    // Without this check, an upload that was quickly refused could pass as a fast one.
    expect(results.filter(({ status }) => status !== "applied")).toEqual([])
  }
  expect(growsTooFast(removeAll, 5000)).toBe(false)
})

test("an upload isn't held up by thousands of types that were given one name", () => {
  const nameAll = (count: number) => {
    const server = openTestStore()
    const device = new SimulatedDevice(server, "a")
    const names = Array.from({ length: count }, (_, index) => `t${index}`)
    const insert = (id: string, class_id: string) =>
      device.insert("object_classes", id, { class_id, definition: "{}" })
    for (const name of names) insert(name, name)
    // The types get distinct names first and are then all renamed to the same one, before the
    // measured function adds as many again under that name.
    for (const name of names) device.update("object_classes", name, { class_id: "same" })
    device.sync()
    for (const name of names) insert(`further ${name}`, "same")
    const results = device.upload()
    server.close()
    expect(results.every(({ status }) => status === "unchanged")).toBe(true)
  }
  expect(growsTooFast(nameAll, 8000)).toBe(false)
})

/** The longest time for which others wait while an upload is handled, in milliseconds of processor time. */
const longestStep = ({ store, account }: TestStore, upload: object): number => {
  let longest = 0
  store.transaction(() => {
    const steps = uploadSteps(store, account, upload)
    // Each call of `next` runs the handler up to its next yield, and the last stretch is measured
    // as well.
    for (let isDone: boolean | undefined; !isDone; ) {
      const started = process.cpuUsage()
      isDone = steps.next().done
      // `cpuUsage` counts microseconds, so 70,000 becomes 70. User time leaves out waiting for the
      // disk.
      longest = Math.max(longest, process.cpuUsage(started).user / 1000)
    }
  })
  return longest
}

test("others have their turns while long tables are written all or none", () => {
  const server = openTestStore()
  new SimulatedDevice(server, "a").note("n", "Note").upload()
  // One cell of 3.8 million characters; the 16 tables together hold about 61 million.
  const props = JSON.stringify({ cells: [[[{ type: "text", text: "w".repeat(3_800_000) }]]] })
  const place = { space_id: server.spaceId, object_id: "n", sort_key: "a0" }
  const data = { ...place, kind: "table", content: "[]", props }
  const ops = Array.from({ length: 16 }, (_, at) => ({
    op: "PUT",
    table: "blocks",
    id: `${at}`,
    data,
  }))
  const longest = longestStep(server, { operationId: "b:1", ops, atomic: true })
  server.close()
  expect(longest).toBeLessThan(70)
})

test("others have their turns while notes are deleted that were merged one into the next", () => {
  const server = openTestStore()
  const device = new SimulatedDevice(server, "a")
  const ids = Array.from({ length: 8000 }, (_, index) => `n${index}`)
  for (const id of ids) device.note(id, id)
  device.upload()
  const merged = ids.slice(0, -1)
  // Builds one chain from n0 to n7999 with 7999 redirects. The last note isn't merged, so the
  // chain has a live end.
  merged.forEach((id, index) => {
    device.insert("object_redirects", id, { target_id: ids[index + 1]! })
  })
  device.upload()
  const ops = merged.map(id => ({ op: "DELETE", table: "objects", id, data: {} }))
  const longest = longestStep(server, { operationId: "b:1", ops })
  server.close()
  // The limit holds for the longest single step, not for the whole upload.
  expect(longest).toBeLessThan(250)
})
