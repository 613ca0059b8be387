/*
 * Checks the pure functions behind the import screens: which job is shown, which notices are due
 * and how problems are grouped. The jobs come from one helper and are measured against a fixed
 * time, so the results don't depend on the clock. Only the time of the notice about images is read
 * from the real clock, and it isn't compared.
 */
import { expect, test } from "vitest"
import { currentImportJob, type ImportJob, importJobNotices } from "./importJobs.ts"
import { groupImportProblems } from "./importReport.ts"

const day = 24 * 60 * 60 * 1000
const now = 100 * day

/**
 * Created and finished at the same moment, whatever the status; more overrides single fields.
 */
const job = (id: string, status: ImportJob["status"], daysAgo: number, more = {}): ImportJob => ({
  id,
  source: "obsidian",
  fileName: `${id}.zip`,
  size: 1,
  status,
  progress: {},
  report: null,
  error: null,
  errorDetail: null,
  createdAt: now - daysAgo * day,
  confirmedAt: null,
  finishedAt: now - daysAgo * day,
  ...more,
})

test("the import that matters now is the running one, then the last that didn't end long ago", () => {
  const shown = (...jobs: ImportJob[]) => currentImportJob(jobs, now)?.id
  // The older job wins because it is still active.
  expect(shown(job("a", "done", 1), job("b", "ready", 2))).toBe("b")
  // Ten days is over the limit of a week for a done job, while a failed one has no such limit.
  expect(shown(job("a", "done", 10), job("b", "failed", 20))).toBe("b")
  expect(shown(job("a", "done", 2), job("b", "failed", 20))).toBe("a")
  expect(shown(job("a", "done", 8))).toBeUndefined()
})

test("each state of an import is announced once", () => {
  const jobs = [
    job("a", "done", 0, { progress: { imagesStage: "done", imagesTotal: 5, imagesFailed: 2 } }),
    job("b", "failed", 0, { confirmedAt: 1 }),
    job("c", "failed", 0, { confirmedAt: 1, error: "too_big_to_process" }),
    job("d", "importing", 0),
  ]
  // The key of b for "ready" doesn't hold back its "failed" notice, since the status is part of
  // the key. The importing job d gives none.
  const notices = importJobNotices(jobs, new Set(["b:ready"]))
  expect(notices.map(({ code, importKey }) => [code, importKey])).toEqual([
    ["imports.noticeDone", "a:done"],
    ["imports.noticeFailed", "b:failed"],
    ["imports.noticeFailedStopped", "c:failed"],
    ["imports.noticeImagesDone", "a:images"],
  ])
  // Of 5 images 2 failed, which leaves 3.
  expect(notices.at(-1)!.params).toEqual({ v0: "a.zip", count: 3 })
  // With the keys of the first round given back, nothing is announced again.
  expect(importJobNotices(jobs, new Set(notices.map(notice => notice.importKey!)))).toEqual([])
})

test("problems are shown by kind, with the limit that all of them exceed", () => {
  const large = (path: string, limit: number) => ({
    code: "file_too_large",
    detail: { path, size: 2_000_000, limit },
  })
  const problems = [
    { code: "strange", detail: {} },
    large("a.md", 5),
    { code: "logseq_html", detail: { count: 3, samples: ["x", 1] } },
    { code: "image_not_moved", detail: { url: "http://a/b" } },
    large("b.md", 5),
  ]
  // The count 722 comes from problemCounts, although only one such image is listed. The sample
  // that isn't a string is dropped.
  const groups = groupImportProblems({ problems, problemCounts: { image_not_moved: 722 } })
  expect(groups).toEqual({
    listed: [
      { code: "file_too_large", items: ["a.md（2.0 MB）", "b.md（2.0 MB）"], count: 2, limit: 5 },
      { code: "image_not_moved", items: ["http://a/b"], count: 722, limit: null },
    ],
    warnings: [{ warning: "html", count: 3, samples: ["x"] }],
    others: [{ code: "strange", detail: {} }],
  })
  // Limits of 5 and 6 have no common value, so the group gets null.
  const mixed = { problems: [large("a", 5), large("b", 6)], problemCounts: {} }
  expect(groupImportProblems(mixed).listed[0]!.limit).toBeNull()
})
