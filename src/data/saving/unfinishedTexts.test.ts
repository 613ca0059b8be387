/*
 * Plays a sequence of pages against one stubbed local storage, so that a text typed in one page
 * can turn up in a later one. Each opened page loads fresh modules and takes its lock. Emptying
 * `held` ends all pages at once, and the next opened page then goes through the records left
 * behind. What it finishes lands in `finished`, while the account, the save state and the full
 * disk are switched between pages.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"

const account = { user: { id: "ann" } }
vi.mock("../account/account.ts", () => ({ currentAccount: () => account }))
let saveState = "saved"
vi.mock("#model/store/outlineStore.ts", () => ({
  whenNotesRead: async () => {},
  outlineStore: { getState: () => ({ saveState }) },
}))

/** The names of the locks that living pages hold. */
const held = new Set<string>()

/**
 * With two arguments the second is the work, so the name counts as held until the set is emptied.
 * With options in between, the work gets null for a held name, as with `ifAvailable`, and the name
 * isn't added.
 */
const locks = {
  request: async (name: string, ...[options, work]: unknown[]) => {
    const run = (work ?? options) as (lock: unknown) => Promise<unknown>
    if (work) return run(held.has(name) ? null : {})
    held.add(name)
    return run({})
  },
}

const finished: unknown[] = []
let isDiskFull = false
const finish = async (data: unknown) => {
  if (isDiskFull) throw new Error("full")
  finished.push(data)
}

/** Opens a page in which this text of a new task is being typed. */
const openPage = async (typed: string | null) => {
  // Without this, the import below would return the module of the former page, with its readers
  // and its lock name.
  vi.resetModules()
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" })
  vi.stubGlobal("document", page)
  vi.stubGlobal("addEventListener", () => {})
  const { keepWhileHidden, watchUnfinishedTexts } = await import("./unfinishedTexts.ts")
  keepWhileHidden(() => (typed === null ? null : { kind: "newTask", data: typed }))
  await watchUnfinishedTexts({
    newTask: finish,
    taskLine: finish,
    field: finish,
    firstWords: finish,
    typedText: finish,
  })
  return (visibilityState: string) => {
    // Set before the event, since `recordTexts` reads the state to choose between recording and
    // removing.
    page.visibilityState = visibilityState
    page.dispatchEvent(new Event("visibilitychange"))
  }
}

beforeEach(() => {
  held.clear()
  finished.length = 0
  isDiskFull = false
  account.user.id = "ann"
  vi.stubGlobal("localStorage", new MemoryStorage())
  vi.stubGlobal("navigator", { locks })
})

test("what is typed in a hidden page is finished once by the next one, when that page has ended", async () => {
  const look = await openPage("Call")
  look("hidden")
  await openPage(null)
  expect(finished).toEqual([])
  held.clear()
  account.user.id = "bob"
  await openPage(null)
  expect(finished).toEqual([])
  account.user.id = "ann"
  // The first page finishes the text and removes its record. The second would add another "Call"
  // if the record had stayed.
  await openPage(null)
  await openPage(null)
  expect(finished).toEqual(["Call"])
})

test("what was typed before anybody was known is nobody's once somebody signs in", async () => {
  const { dropTextsWithoutUser, textRecordPrefix, storeTextRecord } = await import(
    "./textRecords.ts"
  )
  const leave = (name: string, data: string) =>
    storeTextRecord(textRecordPrefix + name, undefined, [{ kind: "firstWords", data }])
  // A record without a user counts as the current user's, so the next page finishes it for ann.
  leave("a", "call mom")
  await openPage(null)
  leave("b", "call dad")
  dropTextsWithoutUser()
  await openPage(null)
  expect(finished).toEqual(["call mom"])
})

test("whoever comes back to the page leaves nothing to others", async () => {
  const look = await openPage("Call")
  look("hidden")
  look("visible")
  held.clear()
  await openPage(null)
  expect(finished).toEqual([])
})

test("what can't be finished now waits for the next page", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {})
  const look = await openPage("Call")
  look("hidden")
  held.clear()
  isDiskFull = true
  await openPage(null)
  isDiskFull = false
  saveState = "memory"
  await openPage(null)
  expect(finished).toEqual([])
  // `beforeEach` doesn't reset the save state, so it has to be set back here.
  saveState = "saved"
  await openPage(null)
  await openPage(null)
  expect(finished).toEqual(["Call"])
})
