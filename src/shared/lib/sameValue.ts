import { isRecord } from "./isRecord.ts"

const membersOf = (record: Readonly<Record<string, unknown>>): string[] =>
  Object.keys(record).filter(name => record[name] !== undefined)

/** Whether two pieces of data are equal. The order of members and undefined ones don't count. */
export const sameValue = (a: unknown, b: unknown): boolean => {
  if (Object.is(a, b)) return true
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameValue(item, b[index]))
  }
  if (!isRecord(a) || !isRecord(b)) return false
  const names = membersOf(a)
  return (
    names.length === membersOf(b).length &&
    names.every(name => Object.hasOwn(b, name) && sameValue(a[name], b[name]))
  )
}
