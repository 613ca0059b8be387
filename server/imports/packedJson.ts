import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { measureJson } from "../fairness/jsonSize.ts"

/** The largest drawing that is taken has fewer. */
const mostValues = 8_000_000

/** The database reads a thousand levels, and a row has some around them. */
const deepest = 1010

/**
 * Null for what isn't JSON, and for what would take so much memory that the whole server ends: the
 * parser can't be stopped halfway.
 */
export const parsePackedJson = (text: string): unknown => {
  const isSmall = text.length <= deepest
  return isSmall || measureJson(mostValues, deepest).add(Buffer.from(text))
    ? parseJsonText(text)
    : null
}
