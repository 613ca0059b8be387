// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { createTitled } from "#data/objects/byTitle.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { setObjects, upsertObject } from "#model/store/outlineStore.ts"
import { TaggedObjectsSection } from "./TaggedObjectsSection.tsx"
import { setListedTag } from "./tagStats.ts"

// Tells React that updates are wrapped in act here; otherwise it warns about an environment that
// isn't set up for it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
// Vitest lifts this call above the imports, so the section already gets the mock. createTitled
// returns undefined until a test gives it an implementation.
vi.mock("#data/objects/byTitle.ts", () => ({
  createTitled: vi.fn(),
  // No title counts as taken, so a new note is never held up by a conflict.
  titleConflict: () => undefined,
}))

test("the page of a tag counts the notes that its list shows, which tasks are not among", () => {
  const page = document.createElement("div")
  const root = createRoot(page)
  const tag = newObjectRecord("Travel", classIds.tag, {}, "t")
  const task = newObjectRecord("Pack", classIds.task, { tags: ["t"] })
  const note = newObjectRecord("Kyoto", classIds.concept, { tags: ["t"] })
  setListedTag("collapsed", "t", true)
  setObjects([tag, task])
  act(() => root.render(<TaggedObjectsSection tagId="t" />))
  expect(page.querySelector("[data-wall-empty]")).not.toBeNull()
  // Two objects now carry the tag, and the count has to be 1.
  act(() => setObjects([tag, task, note]))
  expect(page.querySelector("[data-tagged-count]")?.textContent).toBe("1")
  act(() => root.unmount())
})

test("the first note of a tag leaves the field open in which the second one is being typed", async () => {
  const tag = newObjectRecord("Travel", classIds.tag, {}, "t")
  setObjects([tag])
  vi.mocked(createTitled).mockImplementation(async (title, classId, properties) => {
    const made = newObjectRecord(title, classId, properties)
    // The note enters the store before the promise resolves, so the section can already change
    // from empty to filled while the field is still waiting.
    upsertObject(made)
    return { made }
  })
  // Attached to the document, because isConnected would otherwise be false from the start.
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () => root.render(<TaggedObjectsSection tagId="t" />))
  const button = page.querySelector<HTMLElement>("[data-wall-new]")!
  // The timeout lets pending promises settle before act ends, so the next step sees the finished
  // render.
  const press = (target: HTMLElement) =>
    act(async () => {
      target.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }))
      await new Promise(resolve => setTimeout(resolve))
    })
  await press(button)
  await press(document.querySelector<HTMLElement>('[role="menuitem"]')!)
  const field = page.querySelector<HTMLInputElement>('header input[type="text"]')!
  field.value = "Kyoto"
  await press(field)
  expect(page.querySelector("[data-tagged-count]")?.textContent).toBe("1")
  // Holds on to the element found earlier: a field mounted afresh would look the same, but this
  // one would be disconnected.
  expect([field.isConnected, field.value]).toEqual([true, ""])
  await act(async () => root.unmount())
})
