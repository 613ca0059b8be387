// @vitest-environment happy-dom

import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { openHistoryDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { HistoryDialog } from "./HistoryDialog.tsx"
import * as requests from "./historyRequests.ts"

vi.mock("./historyRequests.ts", { spy: true })
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

test("a version that can't be loaded says so and isn't offered", async () => {
  const point = { at: "2026-03-01T08:00:00.000Z", kind: "edit", blocks: 1, meta: false }
  vi.mocked(requests.loadHistoryPoints).mockResolvedValue([point, point] as never)
  vi.mocked(requests.loadConflicts).mockResolvedValue([])
  vi.mocked(requests.loadHistorySnapshot).mockRejectedValue(
    new AppError("history.errorTooOld", { v0: 30 }),
  )
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  openHistoryDialog("note")
  await act(async () =>
    root.render(
      <TooltipProvider delay={0}>
        <HistoryDialog />
      </TooltipProvider>,
    ),
  )
  await act(async () => document.querySelector<HTMLElement>('[data-history-point="1"]')?.click())
  expect(document.body.textContent).toContain(translate("history.errorTooOld", { v0: 30 }))
  expect(document.querySelector('[role="status"], [data-history-restore]')).toBeNull()
  await act(async () => root.unmount())
})
