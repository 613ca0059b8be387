// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import { beginFirstSync } from "#data/sync/firstSync.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { setPane, setSelection, setTree } from "#model/store/outlineStore.ts"
import { FirstSyncOverlay } from "./FirstSyncOverlay.tsx"

test.for(["newDevice", "busy"] as const)("%s takes no keys of whoever is at work", async reason => {
  // Tells React that `act` is in use here, or it would warn about each update.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const box = document.body.appendChild(document.createElement("div"))
  const root = createRoot(box)
  setTree("note", treeFromSpecs([{ id: "a", content: [] }], 0))
  setPane("main", { objectId: "note", scope: null })
  // Dated 600 ms back, so that the test doesn't have to wait for the overlay to become due.
  beginFirstSync(reason, Date.now() - 600)
  const isShown = async () => {
    // A new key mounts the overlay afresh. It reads the focus while rendering, and a change of
    // focus alone wouldn't make it render again.
    await act(async () => root.render(<FirstSyncOverlay key={crypto.randomUUID()} />))
    await act(() => import("./FirstSyncScreen.tsx"))
    return box.childElementCount > 0
  }
  setSelection({ anchor: "a", head: "a" }, "main")
  expect(await isShown()).toBe(false)
  // Cleared before the field takes the focus, so that each check has just one reason to hide the
  // overlay.
  setSelection(null)
  const field = document.body.appendChild(document.createElement("input"))
  field.focus()
  expect(await isShown()).toBe(false)
  field.remove()
  expect(await isShown()).toBe(true)
  await act(async () => root.unmount())
})
