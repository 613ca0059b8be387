/**
 * Enter takes the row that is highlighted. From the start that is the first one whose name or search word begins
 * with what was typed, or has words that begin with the typed ones. Of a task only the whole name counts, and of a tag behind "#1",
 * which is mostly a number; and "/" and ":" must stand at the beginning of the line or behind a blank, as they also
 * stand between words.
 */
import { classIds } from "#model/objects/builtinClasses.ts"
import { beginsAsTyped } from "#model/titles/nameMatching.ts"
import { straightKey } from "#model/titles/titleKeys.ts"
import { searchWords } from "./slashItems.ts"
import type { SuggestItem } from "./suggestState.ts"

const namesOf = (item: SuggestItem): readonly string[] => {
  if (item.kind === "object" || item.kind === "tag") return [item.title, item.alias ?? item.title]
  if (item.kind === "emoji") return [...item.zh, ...item.en]
  if (item.kind === "slash") return searchWords(item.item)
  if (item.kind === "block") return [item.text]
  return item.kind === "newObject" ? [item.title] : []
}

const needsWholeName = (item: SuggestItem, query: string): boolean =>
  item.kind === "tag"
    ? /^\d+$/.test(query)
    : item.kind === "object" && item.objectClassId === classIds.task

/** The index of the row, or -1. `before` is the text before the sign that opened the list. */
export const highlightedRow = (
  items: readonly SuggestItem[],
  query: string,
  before = "",
): number => {
  const [first] = items
  if ((first?.kind === "slash" || first?.kind === "emoji") && /\S$/.test(before)) return -1
  const typed = straightKey(query)
  return items.findIndex(item =>
    needsWholeName(item, query)
      ? namesOf(item).some(name => straightKey(name) === typed)
      : beginsAsTyped(namesOf(item), query),
  )
}
