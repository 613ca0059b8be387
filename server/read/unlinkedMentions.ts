import { collapseSpace } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { findInText } from "#model/find/findMatches.ts"
import { createBreaks } from "../fairness/createBreaks.ts"
import { type BlockHit, type HitsInContext, readHit, withAncestors } from "./blockHits.ts"
import { liveNotesOf, type Reader } from "./liveNotes.ts"
import { textsOf } from "./noteTexts.ts"
import { readContent } from "./readContent.ts"
import { beginsSpaced } from "./spacedScripts.ts"

const isWithinWord = (text: string, at: number): boolean =>
  at > 0 && beginsSpaced(text[at - 1]!) && beginsSpaced(text.slice(at))

/**
 * Whether the name stands in the content as plain text. Linking it takes the first place where its
 * letters occur, so that place must be the name and no part of a longer word.
 */
const isMentioned = (content: InlineContent, name: string): boolean => {
  for (const node of content) {
    if (node.type !== "text") continue
    if (node.marks?.some(({ type }) => type === "link" || type === "code")) continue
    const [first] = findInText(node.text, name, false)
    if (first) return !first.some(at => isWithinWord(node.text, at))
  }
  return false
}

/** Blocks of other notes that name a note without a link to it, each with the name that it has. */
export const unlinkedMentions = async (
  reader: Reader,
  { objectId, names, limit }: { objectId: string; names: readonly string[]; limit: number },
): Promise<HitsInContext> => {
  const { store } = reader
  // Of two names that overlap the longer is meant.
  const wanted = [...new Set(names)]
    .map(name => ({ name, text: collapseSpace(name).toLowerCase() }))
    .filter(({ text }) => text !== "")
    .sort((a, b) => b.text.length - a.text.length)
  const rows: (BlockHit & { readonly name: string })[] = []
  const takeBreak = createBreaks()
  for (const note of liveNotesOf(reader)) {
    if (note.id === objectId) continue
    await takeBreak()
    for (const { id, text } of textsOf(store, note.id)) {
      const possible = wanted.filter(({ text: name }) => text.includes(name))
      if (possible.length === 0) continue
      const hit = readHit(store, id, note)
      const content = hit.kind === "code" ? [] : readContent(hit.content)
      const found = possible.find(({ name }) => isMentioned(content, name))
      if (found) rows.push({ ...hit, name: found.name })
      if (rows.length >= limit) return withAncestors(store, rows)
    }
  }
  return withAncestors(store, rows)
}
