/** The list with one entry taken out and put right before another, or behind it. */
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
