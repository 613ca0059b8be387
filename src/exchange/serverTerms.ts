/** What the server keeps to and the application tells or uses. */
import { dayMs } from "#model/dates/dayMath.ts"

/** Between two exports of a whole library, which take the server some minutes and much disk. */
export const exportPauseMs = 7 * dayMs

/** The `error` of an export that is done but lacks what hadn't reached the server. */
export const incompleteExport = "incomplete"

/** Whoever got no package, or not all of it, may try again at once. */
export const startsExportPause = (status: unknown, error: unknown): boolean =>
  (status === "done" || status === "expired") && error !== incompleteExport

/** How long earlier versions of a note are kept. The server prunes by it, and the dialog states it. */
export const historyRetentionDays = 365

/**
 * How long a device may stay away and still bring what was written on it, also into notes that were deleted
 * meanwhile. After that it has been given up.
 */
export const longestAwayDays = 180

/** Account names that look alike are one account. */
export const nameKey = (name: string): string => name.normalize("NFKC").trim().toLowerCase()

/**
 * What the server says of the account whose notes are on a device. `lost`: it has none with that id.
 * `proven`: the password is its own. `busy`: too many are being tried.
 */
export type DeviceOwnerState = "lost" | "known" | "proven" | "busy"

/** In bytes, of any file in a note. */
export const fileSizeLimit = 100 * 1024 ** 2

/** The sign-in page stands before the application. */
export const signInPath = "/app/sign-in"
