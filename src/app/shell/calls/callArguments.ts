/** The arguments of a call by a native shell. Any of them may be missing or of a wrong type. */
export type CallArguments = Readonly<Record<string, unknown>>

/** Empty for a missing argument, or one that can't be a text. */
export const textArgument = (value: unknown): string => {
  if (typeof value === "string") return value
  return typeof value === "number" || typeof value === "boolean" ? String(value) : ""
}

/** A whole number of at least 0, such as an index or a limit. */
export const countArgument = (value: unknown, usual: number): number =>
  typeof value === "number" && value >= 0 ? Math.floor(value) : usual
