/*
 * Checks how several queued transactions of one simulated device are split, applied and answered
 * when they travel in a single request. Each test starts with a fresh store and a phone whose note
 * and empty line are already synced. `sendTogether` builds the combined body from the phone's
 * queue, hands it to `readWaiting` and `commitWaiting` directly, and shortens each answer to text.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { openTestStore, SimulatedDevice, type TestStore } from "../../harness/simulatedDevice.ts"
import { memoryFor } from "../fairness/memoryBudget.ts"
import { MalformedUpload } from "./uploadProtocol.ts"
import { commitWaiting, readWaiting } from "./waitingUploads.ts"

let server: TestStore
let device: SimulatedDevice

beforeEach(() => {
  server = openTestStore()
  device = new SimulatedDevice(server, "phone")
  device.note("note", "Note").block("line", "note", "").sync()
})
afterEach(() => server.close())

/**
 * Nothing here takes the sent transactions off the queue, so a second call repeats the same
 * upload, as the first test needs.
 */
const sendTogether = async () => {
  const [first, ...others] = device.commit().queue
  // Each later transaction swaps its `ops` for a `count`, while `moreOps` joins the operations in
  // the same order. Counts of 2 and 1 are thus read back as the slices 0 to 2 and 2 to 3.
  const more = others.map(({ ops, ...frame }) => ({ ...frame, count: ops.length }))
  const body = { ...first, more, moreOps: others.flatMap(({ ops }) => ops) }
  const { store, account } = server
  const answers = await commitWaiting(store, account, readWaiting(body), memoryFor.saving.open(""))
  return answers.map(({ results }) => results.map(({ id, status }) => `${id} ${status}`).join())
}

const textOf = (id: string) => server.store.readRow("blocks", id)?.content

test("transactions that travel together are applied in their order, and once", async () => {
  device.type("line", "one").commit().block("second", "note", "two").type("line", "one, two")
  device.commit().type("second", "three").commit({ atomic: true })
  const answers = ["line applied", "second applied,line applied", "second applied"]
  expect(await sendTogether()).toEqual(answers)
  const versions = () => server.store.db.prepare("SELECT version FROM versions").pluck().all()
  const before = versions()
  // The repeated upload gets the same answers but must add no row to `versions`.
  expect(await sendTogether()).toEqual(answers)
  expect(versions()).toEqual(before)
  expect([textOf("line"), textOf("second")].join()).toMatch(/one, two.*three/)
})

test("what follows words that have to move to another line waits for that", async () => {
  const laptop = new SimulatedDevice(server, "laptop")
  laptop.type("line", "taken").sync()
  device.block("other", "note", "first").commit()
  device.type("line", "own").commit({ yieldsLines: true }).type("line", "own words")
  // The second answer has no results and the third transaction has no answer at all, because
  // `commitWaiting` stops after an answer that carries `taken` or `clientId`.
  expect(await sendTogether()).toEqual(["other applied", ""])
  expect(textOf("line")).toContain("taken")
})

test("a request that doesn't say which operations belong together is refused", () => {
  const [first] = device.type("line", "one").commit().queue
  // In turn: `more` is no array, a count is missing, and a count is negative, which would move the
  // slice position backwards.
  for (const more of [{}, [{}], [{ count: -1 }]]) {
    expect(() => readWaiting({ ...first, more, moreOps: [] })).toThrow(MalformedUpload)
  }
})
