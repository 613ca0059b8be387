/** Null for a missing text and for one that is not JSON. */
export const parseJsonText = (text: string | null): unknown => {
  if (text === null) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
