/** What becomes of the properties and props that two devices changed. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { mergeValue } from "#shared/lib/mergeValue.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

/** Properties that are sets: what two devices add is added by both. */
const setProperties: ReadonlySet<string> = new Set(["aliases", "tags", "iteration"])

type Properties = Readonly<Record<string, unknown>>

interface MergedProperties {
  readonly merged: Properties
  /** The device's values of properties that both sides changed; the server's stand in `merged`. */
  readonly clashes: Properties
}

/** Other properties are whole values: half of one date and half of another make no date. */
export const mergeProperties = (
  then: Properties,
  now: Properties,
  next: Properties,
  isEditedElsewhere: () => boolean,
  /** Whether a property of the object's type takes several values. */
  isMultiple: (key: string) => boolean = () => false,
): MergedProperties => {
  const merged: Record<string, unknown> = { ...now }
  const clashes: Record<string, unknown> = {}
  for (const key of new Set([...Object.keys(then), ...Object.keys(next)])) {
    const [old, present, wanted] = [then[key], now[key], next[key]]
    if (sameValue(old, wanted) || sameValue(present, wanted)) continue
    if (!sameValue(present, old) && isEditedElsewhere()) {
      if (setProperties.has(key) || isMultiple(key)) merged[key] = mergeValue(old, present, wanted)
      else if (wanted !== undefined) clashes[key] = wanted
    } else if (wanted === undefined) delete merged[key]
    else merged[key] = wanted
  }
  return { merged, clashes }
}

/**
 * Two records as JSON text, when both sides changed different members of them: the width of a table's
 * column here, a cell there. Null when they can't both be had.
 */
export const mergeMembers = (then: unknown, now: unknown, next: unknown): string | null => {
  const records = [then, now, next].map(text => {
    const value: unknown = typeof text === "string" ? JSON.parse(text) : null
    return isRecord(value) ? value : null
  })
  const [old, present, wanted] = records
  if (!old || !present || !wanted) return null
  const { merged, clashes } = mergeProperties(old, present, wanted, () => true)
  return Object.keys(clashes).length > 0 ? null : JSON.stringify(merged)
}
