/** Whether a value read from storage or from outside has members to look at; a list doesn't count. */
export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null && !Array.isArray(value)
