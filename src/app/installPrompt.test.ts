/** @vitest-environment jsdom */
import { expect, test, vi } from "vitest"

const isUserBusy = vi.fn(() => true)
const showInstallDialog = vi.fn()
vi.mock("#guides/startGuides.ts", () => ({ isUserBusy }))
vi.mock("./installDialog.ts", () => ({ showInstallDialog }))
vi.mock("./installOffer.ts", () => ({
  installOffer: () => new Event(""),
  onInstallOffer: () => {},
}))

test("the offer to install the application waits until the user has stopped typing", async () => {
  vi.useFakeTimers()
  // One visit is stored, and startInstallNudge adds the second, which reaches the two that
  // nudgeLimits asks for. The missing popupCount reads as 0.
  localStorage.setItem("plenk-os:pwa-install-nudge", '{"visitCount":1}')
  const { startInstallNudge } = await import("./installPrompt.ts")
  startInstallNudge()
  // Covers the 30 seconds of delay and then some 30 checks, one each second, that all find the
  // user busy.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(isUserBusy).toHaveBeenCalled()
  expect(showInstallDialog).not.toHaveBeenCalled()
  isUserBusy.mockReturnValue(false)
  await vi.advanceTimersByTimeAsync(1000)
  await vi.waitFor(() => expect(showInstallDialog).toHaveBeenCalledOnce())
})
