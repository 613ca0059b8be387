// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { readingLogProperty, watchDateProperty } from "#model/objects/builtinProperties.ts"
import { systemProperty } from "#model/objects/classDefinitions.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { PropertyValueByKind } from "./PropertyValue.tsx"

// Renders PropertyValueByKind into a real React root and checks what the field shows after a value
// was not saved. Each test puts one object in the store, renders it, then types and leaves the
// field in separate act calls, so that the state set by typing is rendered before the blur handler
// reads it. The flag tells React that act is in use here.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

/** As typed by hand, with the caret in the field. */
const type = (field: HTMLInputElement, text: string) => {
  field.focus()
  // React puts its own value setter on the input to track changes. Going through the prototype's
  // setter passes it by, so the input event counts as a real change and onChange runs.
  const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!
  set?.call(field, text)
  field.dispatchEvent(new Event("input", { bubbles: true }))
}

test.each([
  ["description", systemProperty("description")],
  ["text", readingLogProperty],
])("a %s that can't be saved stays in the field, with the reason", async (_, property) => {
  const book = newObjectRecord("Emma", classIds.book)
  setObjects([book])
  // While this is set the write is refused, which is how words that are fine in themselves fail to
  // be saved.
  outlineStore.setState({ mergeBusy: true })
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () => root.render(<PropertyValueByKind object={book} property={property} />))
  const field = page.querySelector<HTMLInputElement>("input, textarea")!
  await act(async () => type(field, "Half of it"))
  await act(async () => field.blur())
  expect(field.value).toBe("Half of it")
  expect(page.querySelector("[role=alert]")?.textContent).toBeTruthy()
  await act(async () => root.unmount())
})

test("a day keeps its other parts while one is typed anew", async () => {
  const movie = newObjectRecord("Emma", classIds.movie, { [watchDateProperty.id]: "2026-03-15" })
  setObjects([movie])
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () =>
    root.render(<PropertyValueByKind object={movie} property={watchDateProperty} />),
  )
  const field = page.querySelector("input")!
  expect(field.value).toBe("2026-03-15")
  // An own property hides the prototype's getter. An empty value together with badInput stands for
  // a day with one part deleted, which DateValue must not take for a cleared one.
  Object.defineProperty(field, "validity", { value: { badInput: true } })
  // Firefox empties the whole field when this changes.
  const attribute = field.getAttribute("value")
  await act(async () => type(field, ""))
  expect(field.getAttribute("value")).toBe(attribute)
  await act(async () => field.blur())
  expect(field.value).toBe("2026-03-15")
  await act(async () => root.unmount())
})
