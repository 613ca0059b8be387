/** How long earlier versions of a note are kept. The server prunes by it, and the dialog states it. */
export const historyRetentionDays = 365
