/** A text that was read from storage or came from outside; empty for any other value. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")
