/** What a shell hands over with a call. Any of it may be missing or of another form. */
export type CallArguments = Readonly<Record<string, unknown>>

/** Empty for what is missing, and for what is no text at all. */
export const textArgument = (value: unknown): string => {
  if (typeof value === "string") return value
  return typeof value === "number" || typeof value === "boolean" ? String(value) : ""
}

/** A place in a list, or a length. */
export const countArgument = (value: unknown, usual: number): number =>
  typeof value === "number" && value >= 0 ? Math.floor(value) : usual
