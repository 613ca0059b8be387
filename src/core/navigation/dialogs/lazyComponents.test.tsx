// @vitest-environment happy-dom
import { act, type ReactNode } from "react"
import { createRoot } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import {
  lazyComponent,
  lazyComponentKeepLoaded,
  lazyInBackground,
  lazyRoute,
  lazyWhenOpened,
  startPreloading,
} from "./lazyComponents.tsx"

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

let container: HTMLElement
let draw: (view: ReactNode) => Promise<void>

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {})
  container = document.createElement("div")
  const root = createRoot(container)
  // The async act waits until promises that are ready and the updates they cause have settled, so
  // a loader that resolves at once is drawn by the end.
  draw = view => act(async () => root.render(view))
})
afterEach(() => {
  vi.restoreAllMocks()
})

const Screen = () => <p>screen</p>
const Field = () => <input id="field" ref={field => field?.focus()} />
const Greeting = ({ name }: { name: string }) => <p>hello {name}</p>

test("all views of a module load it once; after a failure the next drawing tries again", async () => {
  const gone = new Error("Failed to fetch dynamically imported module: /app/assets/x.js")
  const loader = vi.fn(async () => Greeting).mockRejectedValueOnce(gone)
  const Lazy = lazyComponent(loader, "loading")
  const both = () => [<Lazy key="a" name="a" />, <Lazy key="b" name="b" />]
  await draw(both())
  expect(container.querySelectorAll("[data-module-load-error]")).toHaveLength(2)
  // Both views share the module's pending promise. Their effects then forget the failure, so the
  // next drawing calls the loader a second time.
  expect(loader).toHaveBeenCalledTimes(1)
  await draw(both())
  expect(container.textContent).toBe("hello ahello b")
  expect(loader).toHaveBeenCalledTimes(2)
})

test("a loaded module is drawn at once, without the fallback", async () => {
  const Lazy = lazyComponentKeepLoaded(async () => Greeting)
  await draw(<Lazy key="first" name="a" />)
  await draw(<Lazy key="first" name="b" />)
  expect(container.textContent).toBe("hello b")
  // The new key mounts the component anew, so its state begins with the loaded Greeting. Under the
  // first key it kept the lazy view it had started with.
  await draw(<Lazy key="second" name="c" />)
  expect(container.textContent).toBe("hello c")
})

test("a dialog loads when it opens and stays after it closed", async () => {
  let isOpen = false
  const loader = vi.fn(async () => Greeting)
  const Dialog = lazyWhenOpened(loader, () => isOpen)
  await draw(<Dialog name="a" />)
  expect(loader).not.toHaveBeenCalled()
  // The loop assigns the outer variable, which the function given to `lazyWhenOpened` reads at
  // each drawing. On false the component still draws, since its state has held it since true.
  for (isOpen of [true, false]) {
    await draw(<Dialog name={String(isOpen)} />)
    expect(container.textContent).toBe(`hello ${isOpen}`)
  }
})

test("a page that the router has loaded is never empty at first", async () => {
  const Route = lazyRoute(async () => ({ Screen }), "Screen")
  await Route.preload()
  const page = document.createElement("div")
  // A synchronous act on a fresh root waits for no promise, so the text must come with the first
  // drawing. It does, because `preload` marked the promise as fulfilled and `use` reads its value
  // without suspending.
  act(() => createRoot(page).render(<Route />))
  expect(page.textContent).toBe("screen")
})

test("idle time loads every registered module once, and failures there are no errors", async () => {
  vi.useFakeTimers()
  // Makes `startPreloading` take its other branch, a timer of 2000 ms that the fake clock can run.
  vi.stubGlobal("requestIdleCallback", undefined)
  const loader = vi.fn(async () => ({ Screen }))
  const Route = lazyRoute(loader, "Screen")
  lazyComponent(() => Promise.reject(new Error("offline")))
  startPreloading()
  startPreloading()
  expect(loader).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  await Route.preload()
  expect(loader).toHaveBeenCalledTimes(1)
  vi.useRealTimers()
  await draw(<Route />)
  expect(container.textContent).toBe("screen")
})

test("what nobody has opened fails without a word and comes with the server", async () => {
  vi.useFakeTimers()
  const gone = new Error("Failed to fetch dynamically imported module: /app/assets/x.js")
  const Layer = lazyInBackground(vi.fn(async () => Screen).mockRejectedValueOnce(gone))
  startPreloading()
  await vi.advanceTimersByTimeAsync(2000)
  await draw(<Layer />)
  expect(container.innerHTML).toBe("")
  // The drawing used up the rejected first call and set a timer of 5000 ms. When that runs out,
  // the second call gives Screen.
  await act(() => vi.advanceTimersByTimeAsync(5000))
  vi.useRealTimers()
  expect(container.textContent).toBe("screen")
})

test("what is typed before a dialog has loaded is for its field", async () => {
  // An element outside the document can't take the focus.
  document.body.replaceChildren(container)
  const insert = vi.fn((..._given: unknown[]) => true)
  Object.assign(document, { execCommand: insert })
  const isOpen = true
  let finishLoading = () => {}
  const loading = new Promise<typeof Field>(resolve => {
    finishLoading = () => resolve(Field)
  })
  const Dialog = lazyWhenOpened(
    () => loading,
    () => isOpen,
    { typed: true },
  )
  await draw(<Dialog />)
  expect(document.activeElement?.tagName).toBe("TEXTAREA")
  const held = document.activeElement as HTMLInputElement
  held.value = "no"
  // The word is still being composed when the module arrives, so the field must keep the focus
  // until compositionend, or the word would be cut off.
  held.dispatchEvent(new CompositionEvent("compositionstart", { bubbles: true }))
  finishLoading()
  await act(() => loading)
  expect(document.activeElement).toBe(held)
  held.dispatchEvent(new CompositionEvent("compositionend", { bubbles: true }))
  // Enter begins a new line in the field out of sight. Here nothing answers it.
  held.value = "note\nbehind"
  const keys: string[] = []
  document.addEventListener("keydown", ({ key }) => keys.push(key))
  // The text "note\nbehind" arrives as a keydown for the first letter of each line, with Enter
  // between them, while the lines themselves go through `execCommand` whole.
  await act(() => vi.waitFor(() => expect(keys).toEqual(["n", "Enter", "b"])))
  expect(insert.mock.calls.map(([, , text]) => text)).toEqual(["note", "behind"])
  expect(document.activeElement?.id).toBe("field")
})

test("what was typed for a form that could not be loaded is for its field the next time", async () => {
  document.body.replaceChildren(container)
  const insert = vi.fn(() => true)
  Object.assign(document, { execCommand: insert })
  const gone = new Error("Failed to fetch dynamically imported module: /app/assets/x.js")
  let refuse = () => {}
  const refused = new Promise<never>((_, reject) => {
    refuse = () => reject(gone)
  })
  // Refuses every call until the mock is changed below: `HeldKeys` preloads a second time after a
  // failure, and the view that then shows the error loads once more.
  const loader = vi.fn(async () => Field).mockReturnValue(refused)
  const Form = lazyComponentKeepLoaded(loader, null, { typed: true })
  await draw(<Form key="first" />)
  const held = document.activeElement as HTMLInputElement
  held.value = "note"
  await act(async () => refuse())
  const hasFailed = () => expect(container.querySelector("[data-module-load-error]")).toBeTruthy()
  await act(() => vi.waitFor(hasFailed))
  loader.mockResolvedValue(Field)
  // The failed handover kept "note" in the module's `heldText`. A new key mounts a new `HeldKeys`,
  // whose field begins with that text and hands it over once Field has loaded.
  await draw(<Form key="second" />)
  await act(() => vi.waitFor(() => expect(insert).toHaveBeenCalled()))
  expect(insert).toHaveBeenCalledWith("insertText", false, "note")
})
