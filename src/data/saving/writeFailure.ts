import { type Issue, makeIssue, toIssue } from "#model/errors/appError.ts"

/** How browsers and SQLite put it. In a browser, a file that may not grow is a failure of the disk. */
const noRoom = /quota|disk is full|SQLITE_FULL|disk I\/O error/i

/** What to tell the user of a write that this device refused. */
export const writeFailure = (error: unknown): Issue | string =>
  noRoom.test(String(error)) ? makeIssue("errors.deviceFull") : toIssue(error)
