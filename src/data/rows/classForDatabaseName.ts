import { titleKey } from "#model/titles/titleKeys.ts"

/** A class with the words that a database of its objects is named by. */
export type ClassKeywords = readonly [classId: string, pattern: RegExp]

/** Which class a new database most likely shows: the one of its name, or one that it speaks of. */
export const classForDatabaseName = (
  name: string,
  candidates: readonly { readonly id: string; readonly name: string }[],
  keywords: readonly ClassKeywords[],
): string | null => {
  const key = titleKey(name)
  if (key === "") return null
  const namesake = candidates.find(candidate => titleKey(candidate.name) === key)
  if (namesake) return namesake.id
  const isCandidate = (classId: string) => candidates.some(({ id }) => id === classId)
  return keywords.find(([id, pattern]) => isCandidate(id) && pattern.test(name))?.[0] ?? null
}
