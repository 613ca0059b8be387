// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { createTitled } from "#data/objects/byTitle.ts"
import { NewTaskRow } from "./NewTaskRow.tsx"

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
vi.mock("../actions/tellSection.ts", () => ({ tellSection: vi.fn(), shownSection: () => null }))
vi.mock("#data/objects/byTitle.ts", () => ({ createTitled: vi.fn() }))

const fields = () => [...document.querySelectorAll("input")]

const type = (field: HTMLInputElement, text: string) =>
  act(async () => {
    // React puts its own `value` setter on the input to track changes. The setter of the prototype
    // goes around it, so React sees a new value and calls `onChange`; a plain assignment would be
    // taken for no change.
    const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!
    set?.call(field, text)
    field.dispatchEvent(new Event("input", { bubbles: true }))
  })

const pressEnter = (field: HTMLInputElement) =>
  act(async () => {
    field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }))
  })

test("a title that could not be saved comes back beside the one that is being typed", async () => {
  // Holds the reject function of the first save, so that the test can let it fail after the next
  // title was begun.
  let fail = (_: Error) => {}
  vi.mocked(createTitled).mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject
    }),
  )
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  await act(async () => root.render(<NewTaskRow />))
  await act(async () => document.querySelector("button")!.click())
  await type(fields()[0]!, "first")
  await pressEnter(fields()[0]!)
  await type(fields()[0]!, "sec")
  await act(async () => fail(new Error("disk full")))
  // Returned titles are drawn above the row for typing, hence "first" comes before "sec".
  expect(fields().map(({ value }) => value)).toEqual(["first", "sec"])

  // The answer has no `conflict`, so from here on no title comes back.
  vi.mocked(createTitled).mockResolvedValue({ made: { id: "task" } } as never)
  // Going to this field leaves the other one, whose task is made then.
  await act(async () => fields()[0]!.focus())
  // Enter in a returned row only blurs the field. The blur closes the row and makes the task.
  await pressEnter(fields()[0]!)
  expect(fields()).toEqual([])
  const titles = vi.mocked(createTitled).mock.calls.map(([title]) => title)
  // "sec" comes before the second "first", because moving the focus made its task before Enter was
  // pressed.
  expect(titles).toEqual(["first", "sec", "first"])
  await act(async () => root.unmount())
})
