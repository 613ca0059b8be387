// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  publishYearProperty,
  readingLogProperty,
  watchDateProperty,
} from "#model/objects/builtinProperties.ts"
import { systemProperty } from "#model/objects/classDefinitions.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { PropertyValue } from "./propertyKindViews.tsx"

// Renders PropertyValue in a real React root and checks what becomes of input that is refused,
// unreadable or incomplete. Each test stores an object, types through the native setter and ends
// the edit by blur, a key or unmounting, then looks at the field and the alert, and in one test at
// the store. The tests share one outlineStore, so a flag set by one is still there in the next.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

/** Types into the field like a user. */
const type = (field: HTMLInputElement, text: string) => {
  field.focus()
  // React tracks the value with a setter of its own on the input. The prototype's setter goes past
  // it, so React sees a difference when the event arrives and calls onChange.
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
  // Makes the store refuse the write, so the reason has to come from there and not from the text.
  outlineStore.setState({ mergeBusy: true })
  // The page has to be part of the document, or focus and blur would have no effect on the field.
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () => root.render(<PropertyValue object={book} property={property} />))
  const field = page.querySelector<HTMLInputElement>("input, textarea")!
  await act(async () => type(field, "Half of it"))
  await act(async () => field.blur())
  expect(field.value).toBe("Half of it")
  expect(page.querySelector("[role=alert]")?.textContent).toBeTruthy()
  await act(async () => root.unmount())
})

const site = { id: "site", kind: "url", name: "Site", visibility: "always" } as const

// The second column of values is what is stored before typing, with undefined for an empty
// property. Neither address has a scheme, and "about 1815" holds a number without being one.
test.each([
  ["an address", site, undefined, "acme.example"],
  ["an address in place of another", site, "https://acme.example", "acme.example/new"],
  ["a number", publishYearProperty, 1815, "about 1815"],
])("%s that isn't one stays to be mended, and is given up by Escape", async (...row) => {
  const [, property, stored, text] = row
  const book = newObjectRecord("Emma", classIds.book, { [property.id]: stored })
  setObjects([book])
  // Undoes the flag left by the test above. Here the text alone must be the cause of the refusal.
  outlineStore.setState({ mergeBusy: false })
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () =>
    root.render(
      <TooltipProvider delay={0}>
        <PropertyValue object={book} property={property} />
      </TooltipProvider>,
    ),
  )
  // Looked up anew each time, because the input may be absent or replaced between steps.
  const field = () => page.querySelector("input")
  const press = (key: string) =>
    act(
      async () => void field()?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })),
    )
  // A stored address is first shown as a button, and its field appears once that is pressed. The
  // other rows have their field from the start.
  if (!field()) await act(async () => page.querySelector("button")!.click())
  const before = field()!.value
  await act(async () => type(field()!, text))
  await press("Enter")
  expect(field()?.value).toBe(text)
  expect(page.querySelector("[role=alert]")?.textContent).toBeTruthy()
  // The refused text must not have reached the store: the old value is still there, or still
  // undefined in the first row.
  expect(outlineStore.getState().objects.get(book.id)?.properties[property.id]).toBe(stored)
  // The caret goes back into the field, so that Escape gives up a draft that was already refused
  // once.
  await act(async () => field()!.focus())
  await press("Escape")
  expect(page.querySelector("[role=alert]")).toBeNull()
  // After Escape the address in the second row may be shown without a field, and then the stored
  // text is compared instead. The number keeps its field, which must read "1815" again.
  expect(field()?.value ?? stored).toBe(before)
  await act(async () => root.unmount())
})

test("a number that can't be read is there again after another page, with the reason", async () => {
  const book = newObjectRecord("Emma", classIds.book)
  setObjects([book])
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  const show = () =>
    act(async () => root.render(<PropertyValue object={book} property={publishYearProperty} />))
  await show()
  // The page goes while the caret is still in the field.
  await act(async () => type(page.querySelector("input")!, "12 apples"))
  // Rendering null unmounts the editor and destroys its state, so the words can return only if the
  // draft was kept outside the component.
  await act(async () => root.render(null))
  await show()
  expect(page.querySelector("input")!.value).toBe("12 apples")
  expect(page.querySelector("[role=alert]")?.textContent).toBeTruthy()
  // A readable number takes the reason away during typing, before the field is left.
  await act(async () => type(page.querySelector("input")!, "1815"))
  expect(page.querySelector("[role=alert]")).toBeNull()
  await act(async () => root.unmount())
})

test("a day keeps its other parts while one is typed anew", async () => {
  const movie = newObjectRecord("Emma", classIds.movie, { [watchDateProperty.id]: "2026-03-15" })
  setObjects([movie])
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  await act(async () => root.render(<PropertyValue object={movie} property={watchDateProperty} />))
  const field = page.querySelector("input")!
  expect(field.value).toBe("2026-03-15")
  // Hides the prototype's getter on this one input. With badInput true, an empty value means that
  // a part of the day is missing, not that the day was cleared.
  Object.defineProperty(field, "validity", { value: { badInput: true } })
  // If this attribute changed, Firefox would empty the whole field.
  const attribute = field.getAttribute("value")
  await act(async () => type(field, ""))
  expect(field.getAttribute("value")).toBe(attribute)
  // Leaving with a part still missing must bring the stored day back instead of removing it.
  await act(async () => field.blur())
  expect(field.value).toBe("2026-03-15")
  await act(async () => root.unmount())
})
