/*
 * Runs `keepTrying` on fake time with work that fails each time, and counts the calls.
 */
import { afterEach, expect, test, vi } from "vitest"
import { keepTrying } from "./browserOnline.ts"

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test("work that failed comes again later and later, and at once with the network", async () => {
  vi.useFakeTimers()
  const page = new EventTarget()
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page))
  vi.stubGlobal("removeEventListener", page.removeEventListener.bind(page))
  const work = vi.fn(() => Promise.reject(new Error("offline")))
  const giveUp = keepTrying(work)
  // Calls come at 0, 3000 and 9000 ms, as the pause doubles.
  await vi.advanceTimersByTimeAsync(3000 + 6000)
  expect(work).toHaveBeenCalledTimes(3)

  page.dispatchEvent(new Event("online"))
  // The third failure had set a timer for 12 s. Had the network's return not cleared it, a fifth
  // call would come here.
  await vi.advanceTimersByTimeAsync(12_000)
  expect(work).toHaveBeenCalledTimes(4)

  giveUp()
  page.dispatchEvent(new Event("online"))
  await vi.advanceTimersByTimeAsync(600_000)
  expect(work).toHaveBeenCalledTimes(4)
})
