/*
 * Runs competing writes against a real store in a temporary folder and checks their order, what is
 * stored and who is told. Many steps keep the thread busy for 25 ms, longer than the 20 ms of a
 * group, so that a write is interrupted at its next `yield`. The order of the recorded parts then
 * shows how accounts, owners and sites take turns.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { getHeapStatistics } from "node:v8"
import { afterEach, beforeEach, expect, test } from "vitest"
import { openStore, type Store } from "../store/openStore.ts"
import {
  commitInSteps,
  commitTogether,
  commitWithRoom,
  needRoom,
  whenConsistent,
} from "./groupCommit.ts"
import { ownerAt } from "./owners.ts"

let folder: string
let store: Store

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "morvi-commit-"))
  store = openStore(folder)
})
afterEach(() => {
  store.close()
  rmSync(folder, { recursive: true })
})

/**
 * The id serves as account and as row, so each call is a write of another account. The problem is
 * thrown after the row was written, so there is something to undo.
 */
const write = (id: string, problem?: Error) =>
  commitTogether(store, id, () => {
    store.writeRow("objects", { id, title: id, space_id: "s" })
    if (problem) throw problem
    return id
  })

test("writes of one moment are committed at once, and one that fails undoes only itself", async () => {
  // The first commit takes longer than the others.
  await write("first")
  let commits = 0
  store.onCommit(() => commits++)
  // The error of `b` rolls back only its inner transaction. The outer one stays open and commits
  // `a` and `c`.
  const results = await Promise.allSettled([write("a"), write("b", new Error("no")), write("c")])
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"])
  expect(["a", "b", "c"].map(id => store.readRow("objects", id)?.title)).toEqual([
    "a",
    undefined,
    "c",
  ])
  expect(commits).toBe(1)
})

test("a short write waits for one part of a long one, and both get on", async () => {
  const parts: string[] = []
  const part = (name: string) => {
    parts.push(name)
    const end = performance.now() + 25
    while (performance.now() < end);
  }
  // It is queued first, so it has the first group.
  const long = commitInSteps(
    store,
    "long",
    (function* () {
      for (let count = 0; count < 4; count++) {
        part("long")
        yield
      }
    })(),
  )
  const short = async () => {
    for (let count = 0; count < 3; count++)
      await commitTogether(store, "short", () => part("short"))
  }
  await Promise.all([long, short()])
  // After a group of new writes has passed over the interrupted one, the next group belongs to
  // that one. So the two alternate until the short writes are through.
  expect(parts).toEqual(["long", "short", "long", "short", "long", "short", "long"])
})

test("a short write that comes with long ones waits for none of them", async () => {
  let parts = 0
  const long = (name: string) =>
    commitInSteps(
      store,
      name,
      (function* () {
        for (let count = 0; count < 100; count++) {
          parts++
          const end = performance.now() + 1
          while (performance.now() < end);
          yield
        }
      })(),
    )
  const longs = ["a", "b", "c", "d", "e"].map(long)
  await write("short")
  // Six new writes share the 20 ms of the first group, about 3 ms for each, so the short one is
  // done after some 20 parts. A single long write has 100.
  expect(parts).toBeLessThan(100)
  await Promise.all(longs)
  expect(parts).toBe(500)
})

/**
 * Gives the account a space with a note in it, unlike the "new accounts" below.
 */
const writeNote = (accountId: string) => {
  const space_id = `space of ${accountId}`
  store.writeRow("spaces", { id: space_id, created_by: accountId, home_object_id: "home" })
  store.writeRow("objects", { id: `note of ${accountId}`, space_id })
}

test("a short write that was interrupted goes on before the long ones", async () => {
  const parts: string[] = []
  const write = (name: string, count: number) => {
    writeNote(name)
    return commitInSteps(
      store,
      name,
      (function* () {
        for (let part = 0; part < count; part++) {
          parts.push(name)
          const end = performance.now() + 25
          while (performance.now() < end);
          yield
        }
      })(),
    )
  }
  const longs = ["a", "b", "c", "d", "e"].map(name => write(name, 5))
  // Ten of the 25 parts are done by then, so the long writes are under way when the short one
  // comes.
  while (parts.length < 10) await new Promise(setImmediate)
  const before = parts.length
  await write("short", 1)
  // The short write is interrupted after its only part. Turns of resumed writes count apart, and
  // it has had none of these yet, so it comes before the long ones.
  expect(parts.length - before).toBeLessThan(4)
  await Promise.all(longs)
})

test.each(["new accounts", "accounts with notes"])(
  "the long writes of many %s at one site hold up that of another site no more than one does",
  async kind => {
    const parts: string[] = []
    const write = (name: string, site: string) => {
      // The writer has a note in both runs, the strangers only in the second.
      if (kind !== "new accounts" || name === "writer") writeNote(name)
      // This comes before `commitInSteps`, which looks up the account's owner as soon as it is
      // called.
      ownerAt(store, name, site)
      return commitInSteps(
        store,
        name,
        (function* () {
          for (let count = 0; count < 5; count++) {
            parts.push(name)
            const end = performance.now() + 25
            while (performance.now() < end);
            yield
          }
        })(),
      )
    }
    const others = Array.from({ length: 10 }, (_, index) => write(`stranger${index}`, "away"))
    await write("writer", "home")
    // The strangers have 50 parts and are queued first. With turns by site, the writer's 5 parts
    // alternate with theirs; with turns by account alone, up to ten of theirs would come between
    // two of the writer's.
    expect(parts.length).toBeLessThan(25)
    await Promise.all(others)
  },
)

test("a write for which others leave no memory begins again when they have ended", async () => {
  const large = 140 * 1024 * 1024
  let begun = 0
  const write = (name: string) =>
    commitWithRoom(store, name, function* () {
      begun++
      // This only counts the bytes and allocates nothing. A refused try has already raised
      // `begun`.
      needRoom(large)
      const end = performance.now() + 25
      while (performance.now() < end);
      yield
      return name
    })
  // More than fit into the memory at the same time, on any machine.
  const names = Array.from(
    { length: Math.ceil(getHeapStatistics().heap_size_limit / large) },
    (_, index) => `writer${index}`,
  )
  expect(await Promise.all(names.map(write))).toEqual(names)
  // Each writer succeeds once, so a higher count means that some were refused and began again.
  expect(begun).toBeGreaterThan(names.length)
})

test("nobody hears of success when the disk is full", async () => {
  // The database can't grow beyond its present pages, so the long rows don't fit.
  store.db.pragma(`max_page_count = ${store.db.pragma("page_count", { simple: true })}`)
  const long = "x".repeat(100_000)
  const results = await Promise.allSettled(["a", "b", "c"].map(id => write(id + long)))
  expect(results.map(({ status }) => status)).toEqual(["rejected", "rejected", "rejected"])
  store.db.pragma("max_page_count = 1000000")
  // The failed group has emptied the queue, so a later write starts afresh.
  expect(await write("d")).toBe("d")
})

test("whoever waits for a long write goes on when the disk is full at its end", async () => {
  const inTwoParts = (name: string, end: () => unknown) =>
    commitInSteps(
      store,
      name,
      (function* () {
        // Uses up the group's time, so that the write is halfway when `end` is due.
        const partEnd = performance.now() + 25
        while (performance.now() < partEnd);
        yield
        end()
      })(),
    )
  const fill = () => {
    store.db.pragma(`max_page_count = ${store.db.pragma("page_count", { simple: true })}`)
    store.writeRow("objects", { id: "long", title: "x".repeat(100_000), space_id: "s" })
  }
  const writes = Promise.allSettled([inTwoParts("a", () => {}), inTwoParts("b", fill)])
  // The first group runs before this resolves, so `a` is halfway and `whenConsistent` really has
  // to wait.
  await new Promise(setImmediate)
  const waiting = whenConsistent(store, "a")
  expect((await writes).at(-1)!.status).toBe("rejected")
  // Would never resolve if a failed group forgot those who wait for its interrupted writes.
  await waiting
})
