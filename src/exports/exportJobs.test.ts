/*
 * Checks when the next library export may begin and which jobs are worth a notice. Both functions
 * get the time as an argument, so a fixed `now` is enough and no clock or server is needed.
 */
import { expect, test } from "vitest"
import { type ExportJob, exportJobNotices, libraryExportAvailability } from "./exportJobs.ts"

const day = 86_400_000
const now = 100 * day

/**
 * A negative `daysLeft` makes a job whose download has already expired.
 */
const job = (
  id: string,
  status: ExportJob["status"],
  daysAgo: number,
  daysLeft = 4,
): ExportJob => ({
  ...{ id, status, size: 2_500_000, error: null },
  createdAt: now - daysAgo * day,
  finishedAt: now - daysAgo * day,
  expiresAt: now + daysLeft * day,
})

// The pause is seven days from the finish: three days ago leaves four, two days ago leaves five.
// Failed or incomplete jobs start no pause, so the search goes on to the one from ten days ago,
// whose pause is over.
test.each<[string, readonly ExportJob[], object]>([
  ["after a few days", [job("a", "done", 3)], { canExport: false, nextAt: now + 4 * day }],
  [
    "after one that has gone",
    [job("a", "expired", 2)],
    { canExport: false, nextAt: now + 5 * day },
  ],
  ["after a failure", [job("b", "failed", 1), job("a", "done", 10)], { canExport: true }],
  [
    "after one that lacked something",
    [{ ...job("b", "done", 1), error: "incomplete" }, job("a", "done", 10)],
    { canExport: true },
  ],
  ["for the first time", [], { canExport: true }],
])("the next export %s", (_, jobs, expected) => {
  expect(libraryExportAvailability(jobs, now)).toEqual(expected)
})

test("an export is told of once, while there is something to do about it", () => {
  const codes = (jobs: readonly ExportJob[], told: readonly string[] = []) =>
    exportJobNotices(jobs, new Set(told), now).map(({ code, exportId }) => `${code} ${exportId}`)
  const done = job("a", "done", 1)
  expect(codes([done])).toEqual(["exports.ready a"])
  expect(codes([done], ["a"])).toEqual([])
  expect(codes([job("a", "done", 8, -1)])).toEqual([])
  expect(codes([job("b", "failed", 1), done])).toEqual(["exports.failed b", "exports.ready a"])
  // Jobs come newest first, and a failure is only told of when it is the first.
  expect(codes([done, job("b", "failed", 2)])).toEqual(["exports.ready a"])
})
