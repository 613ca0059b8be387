/** Moves one entry right before another one, or after it. Returns the same list if either is missing. */
export const reorderIds = <Entry>(
  entries: readonly Entry[],
  idOf: (entry: Entry) => string,
  movedId: string,
  targetId: string,
  after: boolean,
): readonly Entry[] => {
  const moved = entries.find(entry => idOf(entry) === movedId)
  const others = entries.filter(entry => idOf(entry) !== movedId)
  const target = others.findIndex(entry => idOf(entry) === targetId)
  if (!moved || target < 0) return entries
  return others.toSpliced(target + (after ? 1 : 0), 0, moved)
}
