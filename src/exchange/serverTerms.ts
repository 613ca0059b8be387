/** What the server keeps to and the application tells or uses. */

/** Between two exports of a whole library, which take the server some minutes and much disk. */
export const exportPauseMs = 7 * 86_400_000

/** How long earlier versions of a note are kept. The server prunes by it, and the dialog states it. */
export const historyRetentionDays = 365

/** The device's cookie with what a server that has lost the account needs to make it again. */
export const keptAccountCookie = "plenk-os-account"
