/** The value if it is a text, else an empty text. For values from storage or from outside. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

/** All texts of a list from storage or from outside. Other entries are left out. */
export const textsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter(value => typeof value === "string") : []
