import type { MessageKey } from "../i18n/messages.ts"

/** A failure that can be shown: a translation key with its parameters, translated when drawn. */
export interface Issue {
  readonly code: string
  /** A value may itself be an issue. */
  readonly params?: Readonly<Record<string, unknown>>
}

export const makeIssue = (code: MessageKey, params?: Issue["params"]): Issue =>
  params ? { code, params } : { code }

export const isIssue = (value: unknown): value is Issue =>
  typeof value === "object" && value !== null && typeof (value as Issue).code === "string"

export class AppError extends Error {
  override name = "AppError"
  readonly issue: Issue

  constructor(code: MessageKey, params?: Issue["params"]) {
    super(code)
    this.issue = makeIssue(code, params)
  }
}

/**
 * What browsers and SQLite say when the disk is full. In browsers it can be an "I/O error",
 * since the file may not grow.
 */
const noRoom = /quota|disk is full|SQLITE_FULL|disk I\/O error/i

export const toIssue = (error: unknown): Issue | string => {
  if (error instanceof AppError) return error.issue
  if (noRoom.test(String(error))) return makeIssue("errors.deviceFull")
  if (error instanceof Error) return error.message
  return isIssue(error) ? error : String(error)
}
