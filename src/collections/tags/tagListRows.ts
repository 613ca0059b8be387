/*
 * Flattens the tree of tags into the rows of a list, depth first. Siblings are filtered and sorted
 * at each level, and an open tag is followed directly by its children's rows.
 */
import { titleKey } from "#model/titles/titleKeys.ts"
import { isTagCalled, type TagEntry, type TagSort, tagWallSorters } from "./tagStats.ts"

export interface TagListRow {
  readonly entry: TagEntry
  readonly depth: number
  readonly hasChildren: boolean
  readonly open: boolean
}

/** A search opens whatever leads to a match. */
export const tagListRows = (
  roots: readonly TagEntry[],
  sort: TagSort,
  openIds: ReadonlySet<string>,
  query: string,
): TagListRow[] => {
  const key = titleKey(query)
  const isWanted = (entry: TagEntry): boolean =>
    isTagCalled(entry.tag, key) || entry.children.some(isWanted)
  const visit = (entries: readonly TagEntry[], depth: number): TagListRow[] =>
    entries
      .filter(entry => !key || isWanted(entry))
      .toSorted(tagWallSorters[sort])
      .flatMap(entry => {
        const { children, tag } = entry
        const hasChildren = children.length > 0
        // A search ignores `openIds`. A tag that matches while nothing below it does stays closed.
        const open = hasChildren && (key ? children.some(isWanted) : openIds.has(tag.id))
        return [{ entry, depth, hasChildren, open }, ...(open ? visit(children, depth + 1) : [])]
      })
  return visit(roots, 0)
}
