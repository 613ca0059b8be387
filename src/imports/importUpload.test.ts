// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest"
import { putWithProgress } from "#data/api/apiClient.ts"
import { importJobsStore } from "./importJobs.ts"
import { importsRequest } from "./importRequests.ts"
import { hasImportResumeRecord, resumeImportUpload, startImportUpload } from "./importUpload.ts"

vi.mock("../data/api/apiClient.ts", () => ({ putWithProgress: vi.fn() }))
vi.mock("./importRequests.ts", () => ({ importsRequest: vi.fn(), confirmedHere: new Set() }))

afterEach(() => vi.clearAllMocks())

/**
 * With parts of 10 bytes this makes six parts, the last one of 5 bytes.
 */
const file = new File(["x".repeat(55)], "v.zip")

/** Imitates a server that takes parts of 10 bytes and has already received some. */
const serve = (
  received: readonly number[],
  answer: (part: number, attempt: number) => string | null,
) => {
  // Records every attempt, so a part that is tried again appears repeatedly.
  const sent: number[] = []
  const completed: unknown[] = []
  vi.mocked(importsRequest).mockImplementation(async (path, body) => {
    if (path === "") return { id: "job", partSize: 10 }
    if (path.endsWith("/complete")) completed.push((body as { parts: unknown }).parts)
    if (!path.endsWith("/parts")) return {}
    // Without a body the request asks which parts have arrived. The prefix `old` tells their ETags
    // from those of parts sent now.
    if (!body)
      return { parts: received.map(partNumber => ({ partNumber, etag: `old${partNumber}` })) }
    const { partNumbers } = body as { partNumbers: readonly number[] }
    return { urls: Object.fromEntries(partNumbers.map(part => [part, `/${part}`])) }
  })
  vi.mocked(putWithProgress).mockImplementation(async address => {
    const part = Number(address.slice(1))
    sent.push(part)
    // `sent` already contains this attempt, so the first one has the number 1.
    const etag = answer(part, sent.filter(other => other === part).length)
    return { ok: true, status: 200, header: () => etag }
  })
  return { sent, completed }
}

test("an interrupted upload goes on with the parts that are missing", async () => {
  // All six parts fit into one request for addresses, so a single worker sends them in order and
  // gives up at part 4.
  const first = serve([], part => (part === 4 ? null : `new${part}`))
  // The status is 200, but a part without an ETag counts as failed.
  await expect(startImportUpload("flomo", file)).rejects.toThrow("part 200")
  expect(first.sent.filter(part => part === 4)).toHaveLength(3)
  expect([first.completed, importJobsStore.getState().upload]).toEqual([[], null])
  // The record outlives the failure, which makes resuming possible.
  expect(hasImportResumeRecord("job")).toBe(true)
  await expect(resumeImportUpload(new File(["x"], "v.zip"))).rejects.toThrow("imports.notSameFile")

  // Part 3 succeeds at its third and last attempt.
  const second = serve([1, 2, 5], (part, attempt) =>
    part === 3 && attempt < 3 ? null : `new${part}`,
  )
  await resumeImportUpload(file)
  expect([...new Set(second.sent)].sort()).toEqual([3, 4, 6])
  // Lists received and new parts together, ordered by number.
  expect(second.completed).toEqual([
    ["old1", "old2", "new3", "new4", "old5", "new6"].map((etag, index) => ({
      partNumber: index + 1,
      etag,
    })),
  ])
  expect(hasImportResumeRecord("job")).toBe(false)
})
