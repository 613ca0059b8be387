// @vitest-environment happy-dom
import { act } from "react"
import { createRoot, type Root } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { InlineTextField, type InlineTextFieldProps } from "./InlineTextField.tsx"

// React expects this flag wherever act is used, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

let root: Root
const onCommit = vi.fn(async (_text: string) => true)
const onDone = vi.fn()

const field = () => document.querySelector<HTMLInputElement>("input, textarea")!

/**
 * A second call renders into the same root, so the field keeps its draft and only its props
 * change.
 */
const draw = (props: Partial<InlineTextFieldProps> = {}) =>
  act(async () =>
    root.render(
      <InlineTextField
        autoFocus
        label="Name"
        value="old"
        onCommit={onCommit}
        onDone={onDone}
        {...props}
      />,
    ),
  )

const type = (text: string) =>
  act(async () => {
    // React remembers the value set through the element's own property and would ignore the event
    // as no change. The prototype's setter gets round that, and taking it from the field suits
    // both input and textarea.
    const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field()), "value")!
    set?.call(field(), text)
    field().dispatchEvent(new Event("input", { bubbles: true }))
  })

const press = (key: string, options: KeyboardEventInit = {}) =>
  act(async () => {
    const event = { key, bubbles: true, cancelable: true, ...options }
    field().dispatchEvent(new KeyboardEvent("keydown", event))
  })

beforeEach(() => {
  vi.clearAllMocks()
  // Each test gets a new root, so no draft survives from the test before.
  root = createRoot(document.body.appendChild(document.createElement("div")))
})
afterEach(async () => {
  await act(async () => root.unmount())
  document.body.replaceChildren()
})

const leaveWith = (key: string) => () => press(key)
const removeField = () => act(async () => root.render(null))
const closePage = () => act(async () => void dispatchEvent(new Event("pagehide")))

// Each row gives the props, the typed text, the way of leaving and the texts that reach onCommit.
// " old " equals the value once trimmed, and " " trims to nothing, so neither is committed.
test.each<[string, Partial<InlineTextFieldProps>, string, () => Promise<void>, string[]]>([
  ["Enter", {}, "new", leaveWith("Enter"), ["new"]],
  ["leaving", {}, "new", () => act(async () => field().blur()), ["new"]],
  ["another page in its place", {}, "new", removeField, ["new"]],
  ["the window being closed", {}, "new", closePage, ["new"]],
  ["Escape", {}, "new", leaveWith("Escape"), []],
  ["blanks at the ends", {}, " old ", leaveWith("Enter"), []],
  ["an emptied field", {}, " ", leaveWith("Enter"), []],
  ["an emptied field that may be", { allowEmpty: true }, "", leaveWith("Enter"), [""]],
  ["pasted lines", { wrap: true }, "one\r\n two", leaveWith("Enter"), ["one two"]],
])("%s commits what it should", async (_name, props, text, leave, committed) => {
  await draw(props)
  await type(text)
  await leave()
  expect(onCommit.mock.calls.flat()).toEqual(committed)
})

// The key handler returns before the blur while a composition runs, so this Enter only confirms
// the characters.
test("Enter that ends a composition goes on editing", async () => {
  await draw()
  await type("拼音")
  await press("Enter", { isComposing: true })
  expect(document.activeElement).toBe(field())
  expect(onCommit).not.toHaveBeenCalled()
})

test("a refused text stays with the reason, until it is mended", async () => {
  // Only the next commit is refused; later ones fall back to the accepting default.
  onCommit.mockResolvedValueOnce(false)
  await draw({ keepRejectedDraft: true, errorFor: text => `${text} is taken` })
  await type("new")
  await press("Enter")
  expect(field().value).toBe("new")
  expect(document.querySelector("[role=alert]")?.textContent).toBe("new is taken")
  expect(onDone).toHaveBeenCalledOnce()
  // Typing clears the refusal at once, without another commit.
  await type("newer")
  expect(document.querySelector("[role=alert]")).toBeNull()
})

const look = (state: string) =>
  act(async () => {
    // The property has to be configurable, or the second call could not redefine it.
    Object.defineProperty(document, "visibilityState", { value: state, configurable: true })
    document.dispatchEvent(new Event("visibilitychange"))
  })

// "old " differs from the value only by its blank, so hiding the page commits nothing, yet the
// blank stays in the draft.
test.each([
  ["Plan A", ["Plan A"]],
  ["old ", []],
])(
  "a title renamed elsewhere while the window was left keeps its new name: %j",
  async (text, committed) => {
    await draw({ wrap: true })
    await type(text)
    await look("hidden")
    expect(onCommit.mock.calls.flat()).toEqual(committed)
    // The first value matches the trimmed draft, which therefore stays. "Plan B" doesn't match, so
    // the draft is dropped and the later blur has nothing to write over the new name.
    await draw({ wrap: true, value: text.trim() })
    await draw({ wrap: true, value: "Plan B" })
    await look("visible")
    await act(async () => field().blur())
    expect(onCommit.mock.calls.flat()).toEqual(committed)
    expect(field().value).toBe("Plan B")
  },
)

test("a text that was shown as the value until it could not be written stays to be mended", async () => {
  const props = { errorFor: () => "not saved", keepRejectedDraft: true }
  let refuse = () => {}
  // The answer is held back so that the value can change to "new" and back to "old" first. The
  // change back drops the draft, and the refusal then has to restore it from the text that commit
  // kept.
  onCommit.mockReturnValueOnce(new Promise(resolve => (refuse = () => resolve(false))))
  await draw(props)
  await type("new")
  await press("Enter")
  await draw({ ...props, value: "new" })
  await draw({ ...props, value: "old" })
  await act(async () => refuse())
  expect(field().value).toBe("new")
})

test("whoever comes back while the text is still being saved goes on in the field", async () => {
  let save = () => {}
  // The save stays open until the field has the focus again. The handler then finds it active and
  // skips onDone, which waits for the next blur.
  onCommit.mockReturnValueOnce(new Promise(resolve => (save = () => resolve(true))))
  await draw()
  await type("new")
  await act(async () => field().blur())
  await act(async () => field().focus())
  await act(async () => save())
  expect(onDone).not.toHaveBeenCalled()
  await act(async () => field().blur())
  expect(onDone).toHaveBeenCalledOnce()
})

test("whoever looks at another window goes on in the field", async () => {
  await draw()
  await type("new ")
  // Without the window's focus, the blur handler saves the text but doesn't end the editing. The
  // event is sent by hand, so the field remains the active element.
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false)
  await act(async () => void field().dispatchEvent(new FocusEvent("focusout", { bubbles: true })))
  hasFocus.mockRestore()
  expect(onCommit.mock.calls.flat()).toEqual(["new "])
  expect(onDone).not.toHaveBeenCalled()
  // The stored "new" equals the draft apart from its blank, so the user's "new " is left as typed.
  await draw({ value: "new" })
  expect(field().value).toBe("new ")
})

test("a name behind a colon becomes an emoji, and Escape closes only the list", async () => {
  const record = { hexcode: "1", emoji: "😂", label: "joy", group: 0, version: 1 }
  // Every request gets a fresh response, since a body can be read only once. The same record
  // serves as the Chinese and the English data.
  vi.stubGlobal("fetch", async () => Response.json([record]))
  const options = () => document.querySelectorAll("[role=option]").length
  await draw({ emoji: true })
  await type("so :jo")
  // The list appears only after the emoji data has loaded, so the test has to wait for it.
  await vi.waitFor(() => expect(options()).toBe(1))
  await press("Escape")
  expect(options()).toBe(0)
  expect(field().value).toBe("so :jo")
  await type("so :joy")
  // While the list is open, Enter picks the emoji and commits nothing. The second Enter finds it
  // closed and commits "so 😂".
  await press("Enter")
  expect(field().value).toBe("so 😂")
  expect(onCommit).not.toHaveBeenCalled()
  await press("Enter")
  expect(onCommit).toHaveBeenCalledWith("so 😂")
})
