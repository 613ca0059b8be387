// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import type { HitCount } from "#data/api/readEndpoints.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { type NoteHits, useSearchGroups, useSearchHits } from "./useSearchResults.ts"

/**
 * Overwritten on each render of `Page`, so the test reads what the hook returned last.
 */
let notes: ReadonlyMap<string, NoteHits>

/**
 * Each letter stands for one note: "ab" becomes the ids "a" and "b".
 */
const Page = ({ ids }: { readonly ids: string }) => {
  notes = useSearchHits("tea", [...ids])
  return null
}

test("only the notes whose search failed are asked for again", async () => {
  // Tells React that this environment supports `act`; otherwise it warns about updates.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const asked: string[] = []
  let isOffline = false
  vi.spyOn(dataStore, "searchInObjects").mockImplementation(async ({ objectIds }) => {
    asked.push(objectIds.join(""))
    if (isOffline) throw new Error("offline")
    return { rows: [], ancestors: [] }
  })
  // Joins the ids of the failed notes, so that one string can be compared.
  const failed = () => [...notes].flatMap(([id, { failure }]) => (failure ? id : [])).join("")
  const root = createRoot(document.createElement("div"))
  const show = (ids: string) => act(async () => root.render(<Page ids={ids} />))

  await show("ab")
  isOffline = true
  // The first two notes are loaded already, so the request holds just "cd", and it fails.
  await show("abcd")
  expect([asked, failed()]).toEqual([["ab", "cd"], "cd"])
  isOffline = false
  // The retry of one note forgets both failed ones, which is why "cd" is asked for together again.
  await act(async () => notes.get("c")!.retry())
  expect([asked, failed(), notes.size]).toEqual([["ab", "cd", "cd"], "", 4])
})

let shown: ReturnType<typeof useSearchGroups>

const Groups = () => {
  shown = useSearchGroups("tea")
  return null
}

test("while the server doesn't answer, the notes on this device are shown, and then the others", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.useFakeTimers()
  // The promise below puts its `resolve` here at once, which lets the test decide when the server
  // answers.
  let answer = (_: { groups: HitCount[] }) => {}
  vi.spyOn(dataStore, "searchGroups").mockReturnValue(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  const hit = { id: "line", object_id: "here", part: "notes", text: "tea", content: "[]" }
  vi.spyOn(dataStore, "searchDevice").mockResolvedValue({ rows: [hit] })
  const state = () => [
    shown.isLoading,
    shown.failure,
    shown.groups.map(({ object_id }) => object_id).join(),
    shown.onDevice.size,
  ]
  const root = createRoot(document.createElement("div"))
  await act(async () => root.render(<Groups />))
  expect(state()).toEqual([true, null, "", 0])
  // Moves the fake clock past the time that the hook waits for an answer, so that it turns to the
  // device.
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(state()).toEqual([false, "errors.searchUnanswered", "here", 1])
  // The late answer replaces the device's list and clears the failure.
  await act(async () => answer({ groups: [{ object_id: "far", n: 1 }] }))
  expect(state()).toEqual([false, null, "far", 0])
  vi.useRealTimers()
})
