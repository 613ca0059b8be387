// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { setToaster } from "#shared/lib/toasts.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { ObjectLinkPicker } from "./ObjectLinks.tsx"

// The class of the property is `period`, and "soon" can't become one, so `findOrCreateTitled` has
// to reject and the picker has to show that as a toast.
test("a note that can't be made from the picker is not left out without a word", async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const shown: string[] = []
  // Collects the toast texts, as no real toaster is mounted here.
  setToaster({ show: ({ text }) => shown.push(text), dismiss: () => {} })
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  const property = {
    id: "when",
    name: "When",
    kind: "object",
    targetClassId: classIds.period,
    multiple: true,
    visibility: "always",
  } as const
  const added: string[] = []
  act(() =>
    root.render(
      <ObjectLinkPicker
        property={property}
        empty
        exclude={[]}
        onAdd={id => added.push(id)}
        onRemove={() => {}}
      />,
    ),
  )
  act(() => page.querySelector("button")!.click())
  const findField = () => document.querySelector<HTMLInputElement>("[cmdk-input]")
  // The list's code is loaded when the list is opened.
  await act(() => waitUntil(() => findField() !== null, "the list"))
  const field = findField()!
  act(() => {
    // React remembers the value set through the field's own property and ignores an input event
    // that brings no change. The setter of the prototype goes around that, so `onChange` runs.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, "soon")
    field.dispatchEvent(new Event("input", { bubbles: true }))
  })
  act(() => document.querySelector<HTMLElement>("[data-create]")!.click())
  // The press only starts the creation; the rejection, and with it the toast, comes later.
  await waitUntil(() => shown.length > 0, "the message")
  expect([shown, added]).toEqual([["这不是一个时间段"], []])
  act(() => root.unmount())
  // The toaster is shared by the whole module, so it must not outlive the test.
  setToaster(null)
})
