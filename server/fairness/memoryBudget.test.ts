/*
 * Fills budgets of 100 or 1000 bytes and checks who is refused, who is dropped and who still gets
 * room. The callback given to `open` records what was dropped. The last test instead fills one
 * account's part of the shared `memoryFor.reading` and sends a real request.
 */
import { expect, test, vi } from "vitest"
import { createAccount } from "../../harness/testClient.ts"
import { startTestServer } from "../../harness/testServer.ts"
import { createMemoryBudget, memoryFor, NeedsMemory } from "./memoryBudget.ts"
import { ownerOf } from "./owners.ts"

test("who holds the most gives way, with the oldest work that waits for its client", () => {
  const { open } = createMemoryBudget(100, 60)
  const dropped: string[] = []
  const hold = (owner: string, name: string, bytes: number, waits = true) => {
    const room = open(owner, () => dropped.push(name))
    room.waits = waits
    return { room, isTaken: room.take(bytes) }
  }
  const busy = hold("greedy", "at work", 20, false)
  const first = hold("greedy", "first", 20)
  hold("greedy", "second", 20)
  // The owner has 60 of its 60 bytes, so one more is refused without dropping anybody.
  expect(hold("greedy", "too much", 1).isTaken).toBe(false)
  expect(hold("modest", "small", 30).isTaken).toBe(true)
  expect(dropped).toEqual([])
  // 90 + 20 is more than 100. `busy` is older but doesn't wait for its client, so `first` goes,
  // and 70 + 20 fit.
  expect(hold("newcomer", "new", 20).isTaken).toBe(true)
  expect(dropped).toEqual(["first"])
  expect(first.room.take(1)).toBe(false)
  // The drop has closed this room already, so its 20 bytes must not be subtracted twice.
  first.room.close()
  busy.room.close()
  expect(hold("newcomer", "another", 30).isTaken).toBe(true)
  expect(dropped).toEqual(["first"])
})

test("many accounts at one site give way to one that holds more than each of them", () => {
  const { open } = createMemoryBudget(100, 60)
  const dropped: string[] = []
  const hold = (owner: string, bytes: number) => {
    const room = open(owner, () => dropped.push(owner))
    room.waits = true
    return room.take(bytes)
  }
  hold("Ann home", 30)
  for (let index = 0; index < 7; index++) hold(`${index} away`, 10)
  // The accounts away hold 70 together and Ann 30, so the oldest of them goes, though it has only
  // 10.
  expect(hold("Ann home", 10)).toBe(true)
  expect(dropped).toEqual(["0 away"])
})

test("small work goes on while large work has filled the memory", () => {
  const { open } = createMemoryBudget(1000, 1000)
  expect(open("greedy away").take(1000)).toBe(true)
  expect(() => open("another away").need(5)).toThrow(NeedsMemory)
  expect(() => open("large home").need(20)).toThrow(NeedsMemory)
  // With 5 bytes, this site stays within a hundredth of 1000, which raises the limit to 1100. The
  // 20 above did not.
  open("small home").need(5)
})

test("large work that begins again finds room, though a device of its owner listens", () => {
  const { open } = createMemoryBudget(100, 60)
  open("Ann home").take(1)
  const other = open("Ben away")
  other.take(60)
  const needed = vi.fn()
  try {
    open("Ann home").need(50)
  } catch (error) {
    needed((error as NeedsMemory).bytes)
  }
  other.close()
  // The error asks for 45, three quarters of 60, and not for twice 50. With the byte of Ann's
  // other room that makes 46, while 60 could never fit.
  expect(open("Ann home").prepare(needed.mock.lastCall![0])).toBe(true)
})

test("an account whose part is full still hears that its request was done", async () => {
  const server = await startTestServer()
  try {
    const { id, cookie } = await createAccount(server, "Ann")
    const full = memoryFor.reading.open(ownerOf(server.store!, id))
    // A `take` that doesn't fit counts nothing, so the halving steps fill the part to its last
    // byte.
    for (let bytes = 2 ** 30; bytes >= 1; bytes /= 2) full.take(bytes)
    const answer = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
    full.close()
    expect(answer.status).toBe(200)
  } finally {
    await server.close()
  }
})
