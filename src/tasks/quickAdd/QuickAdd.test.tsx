// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { createTitled, titleConflict } from "#data/objects/byTitle.ts"
import { QuickAdd } from "./QuickAdd.tsx"
import { quickAddStore } from "./quickAddStore.ts"

// React expects this flag wherever act is used, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
vi.mock("../actions/tellSection.ts", () => ({ tellSection: vi.fn(), shownSection: () => null }))
// Without a set value, titleConflict returns undefined, which the form takes as a free title.
vi.mock("#data/objects/byTitle.ts", () => ({
  createTitled: vi.fn(),
  titleConflict: vi.fn(),
}))

const field = () => document.querySelector("input")

const open = () => act(async () => quickAddStore.setState({ open: true }))

const type = (text: string) =>
  act(async () => {
    // React remembers the last value set on the element itself. The setter of the prototype goes
    // around that, so the input event counts as a change and onChange runs.
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!
    set?.call(field(), text)
    field()!.dispatchEvent(new Event("input", { bubbles: true }))
  })

const press = (key: string) =>
  act(async () => {
    // The event must bubble to reach React's listener at the root, and be cancelable for
    // preventDefault to have an effect.
    field()!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }))
  })

test("a line that could not be saved comes back once the next one is typed", async () => {
  // Takes the promise's reject function out, so that the test chooses when saving fails.
  let fail = (_: Error) => {}
  vi.mocked(createTitled).mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject
    }),
  )
  // The pending promise above answers the first call, and this one all later calls.
  vi.mocked(createTitled).mockResolvedValue({ made: { id: "task" } } as never)
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  await act(async () => root.render(<QuickAdd />))
  await open()
  await type("first")
  await press("Enter")
  expect(field()).toBe(null)
  await open()
  await type("sec")
  // The failure arrives while the next line is being typed, and must not replace it.
  await act(async () => fail(new Error("disk full")))
  expect(field()!.value).toBe("sec")
  await press("Enter")
  // The form gives the line back in a timeout after closing, so the test has to wait for it.
  await vi.waitFor(() => expect(field()?.value).toBe("first"))
  await act(async () => root.unmount())
})

test("a taken title is free once the line is kept as it is", async () => {
  const other = { id: "task", title: "Groceries", objectClassId: "RootTask", properties: {} }
  vi.mocked(titleConflict).mockReturnValueOnce(other as never)
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  await act(async () => root.render(<QuickAdd />))
  await open()
  await type("Groceries tomorrow")
  await press("Enter")
  expect(document.querySelector("[role=alert]")).not.toBe(null)
  // The date in the line was read as a token, so Escape turns that reading off and doesn't close
  // the dialog.
  await press("Escape")
  expect(document.querySelector("[role=alert]")).toBe(null)
  expect(field()!.value).toBe("Groceries tomorrow")
  await act(async () => root.unmount())
})
