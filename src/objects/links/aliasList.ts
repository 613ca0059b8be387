import { parseAliases } from "#model/titles/titleKeys.ts"

/**
 * The aliases after an edit of one, or with new ones when `replaced` is null. Several may be typed at
 * once, and none removes the alias. Null when the edited alias is gone.
 */
export const editAliasList = (
  aliases: readonly string[],
  replaced: string | null,
  text: string,
): readonly string[] | null => {
  const names = parseAliases(text) ?? []
  if (replaced === null) return [...new Set([...aliases, ...names])]
  const place = aliases.indexOf(replaced)
  return place < 0 ? null : [...new Set(aliases.toSpliced(place, 1, ...names))]
}
