/** The chosen view of each database whose page is open, which is also printed and exported. */
export const shownViews = new Map<string, string>()
