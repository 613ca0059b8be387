/*
 * Checks how long a failing upload is held back, which failures count and when it is stuck, with
 * times passed in so that no test waits. The module keeps its state between tests, so a success
 * clears it before each.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { reporter } from "#shared/lib/reporter.ts"
import * as backoff from "./uploadBackoff.ts"

const second = 1000
const reported = vi.spyOn(reporter, "reportError").mockImplementation(() => {})
const crumbs = vi.spyOn(reporter, "breadcrumb").mockImplementation(() => {})

beforeEach(() => {
  // The success comes first, as it may leave a breadcrumb that the clearing then removes.
  backoff.recordUploadSuccess()
  vi.clearAllMocks()
})

const stuck = () => backoff.uploadStuckStore.getState().stuck

test("the delay doubles up to five minutes", () => {
  const delays = Array.from({ length: 9 }, (_, failures) => backoff.uploadDelay(failures) / second)
  expect(delays).toEqual([0, 5, 10, 20, 40, 80, 160, 300, 300])
})

test("after the third failure the next attempt is refused for 19 seconds", () => {
  // The third delay is 20 seconds, less the one second of slack.
  for (let i = 0; i < 3; i++) backoff.recordUploadFailure("c:1", 1, 500, true, 0)
  expect(backoff.uploadHeld(19 * second - 1)).toBe(true)
  expect(backoff.uploadHeld(19 * second)).toBe(false)
})

test("only failures that say something about the upload count", () => {
  backoff.recordUploadFailure("c:1", 1, null, false, 0)
  backoff.recordUploadFailure("c:1", 1, 401, true, 0)
  backoff.recordUploadFailure("c:1", 1, 426, true, 0)
  expect(backoff.uploadHeld(0)).toBe(false)
})

test("five failures make an upload stuck, which is reported once", () => {
  // The fifth failure comes at 4 seconds; the sixth finds the report already made.
  for (let i = 0; i < 6; i++) backoff.recordUploadFailure("c:1", 3, null, true, i * second)
  expect(stuck()).toBe(true)
  expect(reported).toHaveBeenCalledOnce()
  expect(reported.mock.calls[0]?.[1]).toEqual({
    ops: 3,
    failures: 5,
    status: "network",
    seconds: 4,
  })
})

test("two failures far apart make it stuck, a success ends that", () => {
  backoff.recordUploadFailure("c:1", 1, 400, true, 0)
  // 200 seconds exceed the 180 after which two failures suffice; a 400 isn't reported here.
  backoff.recordUploadFailure("c:1", 1, 400, true, 200 * second)
  expect(stuck()).toBe(true)
  expect(reported).not.toHaveBeenCalled()
  backoff.recordUploadSuccess()
  expect(stuck()).toBe(false)
  expect(crumbs).toHaveBeenCalledWith("sync", "upload recovered after 2 failures")
})
