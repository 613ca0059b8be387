// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { dataStore } from "#data/store/dataStore.ts"
import { type NoteHits, useSearchHits } from "./useSearchResults.ts"

let notes: ReadonlyMap<string, NoteHits>

const Page = ({ ids }: { readonly ids: string }) => {
  notes = useSearchHits("tea", [...ids])
  return null
}

test("only the notes whose search failed are asked for again", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const asked: string[] = []
  let isOffline = false
  vi.spyOn(dataStore, "searchInObjects").mockImplementation(async ({ objectIds }) => {
    asked.push(objectIds.join(""))
    if (isOffline) throw new Error("offline")
    return { rows: [], ancestors: [] }
  })
  const failed = () => [...notes].flatMap(([id, { failure }]) => (failure ? id : [])).join("")
  const root = createRoot(document.createElement("div"))
  const show = (ids: string) => act(async () => root.render(<Page ids={ids} />))

  await show("ab")
  isOffline = true
  await show("abcd")
  expect([asked, failed()]).toEqual([["ab", "cd"], "cd"])
  isOffline = false
  await act(async () => notes.get("c")!.retry())
  expect([asked, failed(), notes.size]).toEqual([["ab", "cd", "cd"], "", 4])
})
