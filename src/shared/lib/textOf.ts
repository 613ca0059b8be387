/** A text that was read from storage or came from outside; empty for any other value. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

/** The texts of such a list, without whatever else it holds. */
export const textsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter(value => typeof value === "string") : []
