// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { readingLogProperty } from "#model/objects/builtinProperties.ts"
import { systemProperty } from "#model/objects/classDefinitions.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { PropertyValueByKind } from "./PropertyValue.tsx"

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

test.each([
  ["description", systemProperty("description")],
  ["text", readingLogProperty],
])("a %s that can't be saved stays in the field, with the reason", async (_, property) => {
  const book = newObjectRecord("Emma", classIds.book)
  setObjects([book])
  outlineStore.setState({ mergeBusy: true })
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () => root.render(<PropertyValueByKind object={book} property={property} />))
  const field = page.querySelector<HTMLInputElement>("input, textarea")!
  await act(async () => {
    field.focus()
    const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!
    set?.call(field, "Half of it")
    field.dispatchEvent(new Event("input", { bubbles: true }))
  })
  await act(async () => field.blur())
  expect(field.value).toBe("Half of it")
  expect(page.querySelector("[role=alert]")?.textContent).toBeTruthy()
  await act(async () => root.unmount())
})
