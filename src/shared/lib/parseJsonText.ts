/** The parsed text, or null if it is missing or no JSON. */
export const parseJsonText = (text: string | null): unknown => {
  if (text === null) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
