// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import { BlockingOverlay } from "./BlockingOverlay.tsx"

// Draws the input alone, then with a blocking overlay, then with a fading one, since the cleanup
// of the blocking effect must undo both the inert field and the key stop.
test("an overlay that fades away gives the page back its keys", async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const box = document.body.appendChild(document.createElement("div"))
  const root = createRoot(box)
  const draw = (fading: boolean | null) =>
    act(async () =>
      root.render(
        <>
          <input />
          {fading !== null && <BlockingOverlay fading={fading} />}
        </>,
      ),
    )
  const keys: string[] = []
  document.addEventListener("keydown", ({ key }) => keys.push(key))
  await draw(null)
  const field = box.querySelector("input")!
  const press = (key: string) =>
    field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }))
  field.focus()
  await draw(false)
  press("a")
  // Events dispatched by a script reach an inert field too, so the empty list shows that the key
  // layer stopped "a", not the inert attribute.
  expect([field.inert, keys]).toEqual([true, []])
  await draw(true)
  press("b")
  expect([field.inert, keys]).toEqual([false, ["b"]])
  await act(async () => root.unmount())
})
