/** Searching on the server while the user types, and the messages when that fails. */
import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { showServerBusy } from "./apiClient.ts"

/** Null for a text too short to search for. */
export const normalizeSearchQuery = (text: string): string | null => {
  const query = text.trim()
  return [...query].length < 2 ? null : query
}

const isAbortError = (error: unknown): boolean =>
  typeof error === "object" && error !== null && (error as Error).name === "AbortError"

interface DebouncedSearch {
  /** Starts a search, unless the text is too short. Returns whether it did. */
  search(text: string): boolean
  cancel(): void
}

/** A server that takes longer may not answer for a minute, on a bad connection. */
const patienceMs = 4000

/** If there is no answer after some seconds, `onError` is told so. An answer can still follow. */
export const waitForAnswer = async <Result>(
  request: Promise<Result>,
  signal: AbortSignal,
  onResult: (result: Result) => void,
  onError: (error: unknown) => void,
): Promise<void> => {
  const waiting = setTimeout(() => {
    if (!signal.aborted) onError(new AppError("errors.searchUnanswered"))
  }, patienceMs)
  let result: Result
  try {
    result = await request
  } catch (error) {
    if (!signal.aborted && !isAbortError(error)) onError(error)
    return
  } finally {
    clearTimeout(waiting)
  }
  if (!signal.aborted) onResult(result)
}

/** After a pause in the typing it searches for the last query, one request at a time. */
export const createDebouncedSearch = <Result>(
  run: (query: string, signal: AbortSignal) => Promise<Result>,
  onResult: (result: Result, query: string) => void,
  onError: (error: unknown, query: string) => void = () => {},
  delayMs = 250,
): DebouncedSearch => {
  let current: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let request: AbortController | null = null

  const cancel = () => {
    clearTimeout(timer)
    request?.abort()
    request = null
    current = null
  }

  const start = (query: string) => {
    const { signal } = (request = new AbortController())
    return waitForAnswer(
      run(query, signal),
      signal,
      result => onResult(result, query),
      error => onError(error, query),
    )
  }

  return {
    cancel,
    search: text => {
      const query = normalizeSearchQuery(text)
      if (query !== null && query === current) return true
      cancel()
      if (query === null) return false
      current = query
      timer = setTimeout(() => void start(query), delayMs)
      return true
    },
  }
}

// Failures

const codes = [
  "errors.serverBusy",
  "errors.searchOffline",
  "errors.searchFailed",
  "errors.searchUnanswered",
] as const

export type SearchFailure = (typeof codes)[number]

/** Why a search of the server failed; null for an error that says no such thing. */
export const searchFailureCode = (error: unknown): SearchFailure | null =>
  codes.find(code => error instanceof AppError && error.issue.code === code) ?? null

/** As `searchFailureCode`, and shows the failure to the user. */
export const toastSearchFailure = (error: unknown): SearchFailure | null => {
  const code = searchFailureCode(error)
  if (code && !showServerBusy(error)) showToast(translate(code), { id: "search-failed" })
  return code
}
