// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { setObjects } from "#model/store/outlineStore.ts"
import { TaggedObjectsSection } from "./TaggedObjectsSection.tsx"
import { setListedTag } from "./tagWallPrefs.ts"

test("the page of a tag counts the notes that its list shows, which tasks are not among", () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const page = document.createElement("div")
  const root = createRoot(page)
  const tag = newObjectRecord("Travel", classIds.tag, {}, "t")
  const task = newObjectRecord("Pack", classIds.task, { tags: ["t"] })
  const note = newObjectRecord("Kyoto", classIds.concept, { tags: ["t"] })
  setListedTag("collapsed", "t", true)
  setObjects([tag, task])
  act(() => root.render(<TaggedObjectsSection tagId="t" />))
  expect(page.querySelector("[data-wall-empty]")).not.toBeNull()
  act(() => setObjects([tag, task, note]))
  expect(page.querySelector("[data-tagged-count]")?.textContent).toBe("1")
  act(() => root.unmount())
})
