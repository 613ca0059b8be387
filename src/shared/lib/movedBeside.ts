/** The list with one entry put right before another, or behind it; the same list when one is not in it. */
export const movedBeside = <Entry>(
  entries: readonly Entry[],
  keyOf: (entry: Entry) => string,
  movedKey: string,
  targetKey: string,
  after: boolean,
): readonly Entry[] => {
  const moved = entries.find(entry => keyOf(entry) === movedKey)
  const others = entries.filter(entry => keyOf(entry) !== movedKey)
  const target = others.findIndex(entry => keyOf(entry) === targetKey)
  if (!moved || target < 0) return entries
  return others.toSpliced(target + (after ? 1 : 0), 0, moved)
}
