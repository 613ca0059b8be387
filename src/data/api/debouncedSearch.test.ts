/*
 * Drives the debounced search with fake timers, so that pauses and time-outs pass without real
 * waiting. The `run` callbacks return promises that settle late, on abort or by hand, which shows
 * whose outcome still reaches the caller. Time is advanced with the async calls, as they also let
 * promise callbacks run.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { AppError } from "#model/errors/appError.ts"
import { createDebouncedSearch } from "./debouncedSearch.ts"

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test("only the last query after a pause is asked, and late answers are dropped", async () => {
  const asked: string[] = []
  const results: string[] = []
  const answers = new Map<string, (text: string) => void>()
  const { search, cancel } = createDebouncedSearch(
    query => {
      asked.push(query)
      return new Promise<string>(resolve => answers.set(query, resolve))
    },
    (result, query) => results.push(`${query}: ${result}`),
  )
  // The first text trims to one character, which is too short; the last trims to the query already
  // pending, so it returns true without restarting the timer.
  expect([search("a "), search("ab"), search("abc"), search(" abc")]).toEqual([
    false,
    true,
    true,
    true,
  ])
  await vi.advanceTimersByTimeAsync(250)
  expect(asked).toEqual(["abc"])

  search("abcd")
  await vi.advanceTimersByTimeAsync(250)
  // The search for `abcd` has aborted this request's signal, so the answer is ignored although the
  // promise resolves.
  answers.get("abc")!("too late")
  answers.get("abcd")!("found")
  await vi.advanceTimersByTimeAsync(0)
  expect(results).toEqual(["abcd: found"])

  search("next")
  cancel()
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toEqual(["abc", "abcd"])
})

test("failures are told, aborted requests are not", async () => {
  const errors: string[] = []
  const { search } = createDebouncedSearch<never>(
    (query, signal) =>
      new Promise((_, reject) => {
        if (query === "broken") reject(new Error("failed"))
        // The search for `broken` aborts the one for `slow`, whose rejection must not reach
        // `errors`.
        signal.addEventListener("abort", () => reject(signal.reason))
      }),
    () => {},
    (error, query) => errors.push(`${query}: ${(error as Error).message}`),
  )
  for (const query of ["slow", "broken"]) {
    search(query)
    await vi.advanceTimersByTimeAsync(250)
  }
  expect(errors).toEqual(["broken: failed"])
})

test("a server that doesn't answer is told of after some seconds, and may answer later", async () => {
  const told: string[] = []
  let answer = (_text: string) => {}
  const { search } = createDebouncedSearch<string>(
    () =>
      new Promise(resolve => {
        answer = resolve
      }),
    result => told.push(result),
    error => told.push((error as AppError).issue.code),
  )
  search("slow")
  // The message is due after 250 ms of pause and 4000 ms of patience, so nothing is told yet.
  await vi.advanceTimersByTimeAsync(3000)
  expect(told).toEqual([])
  await vi.advanceTimersByTimeAsync(60_000)
  answer("found")
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual(["errors.searchUnanswered", "found"])
})
