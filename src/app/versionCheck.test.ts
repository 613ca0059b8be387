/*
 * Drives the checker with a scripted server and a clock set by hand, and checks what is offered
 * and how often the server is asked.
 */
import { expect, test, vi } from "vitest"
import { createVersionChecker } from "./versionCheck.ts"

const setUp = (builds: readonly unknown[]) => {
  const offered: number[] = []
  const state = { now: 0, dismissed: null as number | null, blocked: false }
  const fetchLatest = vi.fn(async () => {
    // The current call is already counted, so the first gets index 0. After the end of the list,
    // its last build is repeated.
    const build = builds[Math.min(fetchLatest.mock.calls.length, builds.length) - 1]
    if (build instanceof Error) throw build
    return { build }
  })
  const { check } = createVersionChecker({
    own: 812,
    fetchLatest,
    dismissed: () => state.dismissed,
    blocked: () => state.blocked,
    offer: build => offered.push(build),
    now: () => state.now,
  })
  return { state, check, offered, fetchLatest }
}

test("each newer build is offered once, and never again after it was turned down", async () => {
  const { state, check, offered } = setUp([812, new Error("offline"), " 0813 ", 813, 813, 814])
  for (let turn = 0; turn < 4; turn++) await check(true)
  expect(offered).toEqual([813])
  state.dismissed = 813
  await check(true)
  await check(true)
  expect(offered).toEqual([813, 814])
})

test("unforced checks are a minute apart, and an outdated client is offered nothing", async () => {
  const { state, check, offered, fetchLatest } = setUp([813])
  state.blocked = true
  await Promise.all([check(), check()])
  state.now = 59_999
  await check()
  expect(fetchLatest).toHaveBeenCalledTimes(1)
  await check(true)
  // The forced check at 59,999 has restarted the minute, so this time is exactly 60,000 later and
  // the third request goes out.
  state.now = 119_999
  await check()
  expect(fetchLatest).toHaveBeenCalledTimes(3)
  expect(offered).toEqual([])
})
