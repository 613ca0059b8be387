/** Limits, addresses and codes on which the server and the application agree. */
import { dayMs } from "#model/dates/dayMath.ts"

/** The time between two exports of a whole library, which take the server some minutes and much disk. */
export const exportPauseMs = 7 * dayMs

/** The `error` of an export that is done, but lacks files that hadn't reached the server yet. */
export const incompleteExport = "incomplete"

/** The `error` of an import or export that was running when the server crashed twice. */
export const serverStopped = "server_stopped"

/**
 * Whether the next export has to wait. After a failed or incomplete one the user may try again at once.
 */
export const startsExportPause = (status: unknown, error: unknown): boolean =>
  (status === "done" || status === "expired") && error !== incompleteExport

/** How long earlier versions of a note are kept. The server prunes by it, and the dialog states it. */
export const historyRetentionDays = 365

/**
 * How long a device may stay offline and still sync what was written on it, also into notes that were
 * deleted meanwhile. After that time the server erases deleted notes.
 */
export const longestAwayDays = 180

/** In characters, of the name of an account. */
export const maxNameLength = 80

/** The form in which account names are compared: names that look alike are one account. */
export const nameKey = (name: string): string => name.normalize("NFKC").trim().toLowerCase()

/**
 * The server's answer about the account whose notes are on a device. `lost`: no account has that id.
 * `known`: there is one. `proven`: the given password is right. `busy`: too many passwords are being
 * tried.
 */
export type DeviceOwnerState = "lost" | "known" | "proven" | "busy"

/** The largest file that a note can have, in bytes. */
export const fileSizeLimit = 100 * 1024 ** 2

/** The address of the sign-in page, which the server sends without the application. */
export const signInPath = "/app/sign-in"
