/** The view that is chosen on the page of each open database. Printing and export use the same view. */
export const shownViews = new Map<string, string>()
