// @vitest-environment happy-dom

import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { openHistoryDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { HistoryDialog } from "./HistoryDialog.tsx"
import * as requests from "./historyRequests.ts"

// Spy mode keeps the real exports but wraps them, so each test replaces the requests it needs.
// Vitest moves this call above the imports, so the dialog gets the wrapped functions as well.
vi.mock("./historyRequests.ts", { spy: true })
// React reads this global to learn that updates run inside act, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

const point = { at: "2026-03-01T08:00:00.000Z", kind: "edit", blocks: 1, meta: false }

/** Returns a function that closes the dialog. */
const openDialog = async () => {
  // The same point serves twice: entry 0 stands for the present, and entry 1 is the earlier
  // version that the dialog selects by itself.
  vi.mocked(requests.loadHistoryPoints).mockResolvedValue([point, point] as never)
  vi.mocked(requests.loadConflicts).mockResolvedValue([])
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  openHistoryDialog("note")
  await act(async () =>
    root.render(
      <TooltipProvider delay={0}>
        <HistoryDialog />
      </TooltipProvider>,
    ),
  )
  // Unmounting takes the rendered dialog out of the document, so the next test's selectors don't
  // find it.
  return () => act(async () => root.unmount())
}

/** Opens the dialog and chooses an earlier version. */
const openVersion = async () => {
  const close = await openDialog()
  await press('[data-history-point="1"]')
  return close
}

/**
 * A selector without a match clicks nothing, so a missing button shows up only in the expectations
 * that follow. The async act also waits for the promises and effects that the click sets off.
 */
const press = (selector: string) =>
  act(async () => document.querySelector<HTMLElement>(selector)?.click())

test("the dialog opens at its top, where conflicts stand, and shows a version once it is chosen", async () => {
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView")
  vi.mocked(requests.loadHistorySnapshot).mockResolvedValue({ title: "Day", blocks: [] })
  const close = await openDialog()
  expect(document.querySelector("[data-history-preview]")).not.toBeNull()
  // Version 1 is already selected and previewed here, but nobody has chosen it. Pressing the same
  // entry then sets the choice, and that alone makes the preview scroll.
  expect(scroll).not.toHaveBeenCalled()
  await press('[data-history-point="1"]')
  expect(scroll).toHaveBeenCalled()
  await close()
})

test("a version that can't be loaded says so and isn't offered", async () => {
  vi.mocked(requests.loadHistorySnapshot).mockRejectedValue(
    new AppError("history.errorTooOld", { v0: 30 }),
  )
  const close = await openVersion()
  expect(document.body.textContent).toContain(translate("history.errorTooOld", { v0: 30 }))
  // The reason takes the place of the snapshot as a string, and for a string the restore bar isn't
  // rendered.
  expect(document.querySelector('[role="status"], [data-history-restore]')).toBeNull()
  await close()
})

test("whoever restores a version sees first which lines go", async () => {
  const line = (id: string, text: string) => ({ id, content: textToContent(text) })
  // Against the version below, which holds only "a", line "a" stays because its id is still there,
  // though its text differs. Line "b" goes, and "c" goes uncounted because it is empty, so the
  // count is 1.
  const specs = [line("a", "Buy bread"), line("b", "Call Tom"), line("c", "")]
  outlineStore.setState({ trees: new Map([["note", treeFromSpecs(specs, 0)]]) })
  vi.mocked(requests.loadHistorySnapshot).mockResolvedValue({
    title: "Day",
    blocks: [{ ...line("a", "Buy"), parentId: null, part: "notes", sortKey: "a0" }],
  })
  const close = await openVersion()
  expect(document.querySelector("[data-history-gone]")).toBeNull()
  await press("[data-history-restore]")
  const gone = document.querySelector("[data-history-gone]")?.textContent
  expect(gone).toBe(`${translate("history.gone", { count: 1 })}•Call Tom`)
  await close()
})
