import { kindHolds } from "#model/blocks/blockKinds.ts"
import { collapseSpace } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { findInText } from "#model/find/findMatches.ts"
import { isWithinWord } from "#model/find/wordBounds.ts"
import { searchKey } from "#model/titles/titleKeys.ts"
import { createBreaks } from "../fairness/turns.ts"
import { type LiveNote, liveNotesOf, type Reader } from "./liveNotes.ts"
import { type BlockText, readContent, textsOf } from "./noteTexts.ts"
import { type BlockHit, type HitsInContext, readHit, withAncestors } from "./searchNotes.ts"

/**
 * Whether the content has the name as plain text. Only the first occurrence counts, because that is the
 * one that gets the link. It must not be part of a longer word.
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

const longText = 10_000

/** In characters. Longer names are skipped: searching for one can take a thousand times as long. */
const longestName = 200

/** Blocks of other notes that mention a note without linking to it, each with the mentioned name. */
export const unlinkedMentions = async (
  reader: Reader,
  { objectId, names, limit }: { objectId: string; names: readonly string[]; limit: number },
): Promise<HitsInContext> => {
  const { store } = reader
  // If two names overlap in a text, the longer one is meant.
  const wanted = [...new Set(names)]
    .map(name => ({ name, text: searchKey(collapseSpace(name)) }))
    .filter(({ text }) => text !== "" && text.length <= longestName)
    .sort((a, b) => b.text.length - a.text.length)
  const rows: (BlockHit & { readonly name: string })[] = []
  const takeBreak = createBreaks()
  const findName = async ({ id, text }: BlockText, note: LiveNote) => {
    let hit: BlockHit | null = null
    let content: InlineContent = []
    for (const { name, text: key } of wanted) {
      // In a text of some megabytes, hundreds of names take seconds.
      if (text.length > longText) await takeBreak()
      if (!text.includes(key)) continue
      if (!hit) {
        hit = readHit(store, id, note)
        if (!hit || kindHolds(hit.kind as string | null, "code")) return
        content = readContent(hit.content)
      }
      if (!isMentioned(content, name)) continue
      rows.push({ ...hit, name })
      return
    }
  }
  for (const note of await liveNotesOf(reader)) {
    if (note.id === objectId) continue
    for (const texts of textsOf(reader, note.id)) {
      for (const text of texts) {
        const isShort = text.text.length <= longText
        if (isShort && !wanted.some(name => text.text.includes(name.text))) continue
        await findName(text, note)
        if (rows.length >= limit) return withAncestors(reader, rows)
      }
      await takeBreak()
    }
  }
  return withAncestors(reader, rows)
}
