import { collapseSpace } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { findInText } from "#model/find/findMatches.ts"
import { searchKey } from "#model/titles/titleKeys.ts"
import { createBreaks } from "../fairness/fairShares.ts"
import { type LiveNote, liveNotesOf, type Reader } from "./liveNotes.ts"
import { type BlockText, readContent, textsOf } from "./noteTexts.ts"
import { type BlockHit, type HitsInContext, readHit, withAncestors } from "./searchNotes.ts"

/** Scripts without blanks between words, where a word may begin at any character. */
const unspaced = ["Han", "Hiragana", "Katakana", "Hangul", "Thai", "Lao", "Khmer", "Myanmar"]

const pattern = new RegExp(
  `^(?!${unspaced.map(script => `\\p{Script=${script}}`).join("|")})[\\p{L}\\p{N}]`,
  "u",
)

/** Whether the text begins with a letter or digit whose neighbours belong to the same word. */
export const beginsSpaced = (text: string): boolean => pattern.test(text)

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

const longText = 10_000

/** Nobody names a note by a whole paragraph, and looking for one can take a thousand times as long. */
const longestName = 200

/** Blocks of other notes that name a note without a link to it, each with the name that it has. */
export const unlinkedMentions = async (
  reader: Reader,
  { objectId, names, limit }: { objectId: string; names: readonly string[]; limit: number },
): Promise<HitsInContext> => {
  const { store } = reader
  // Of two names that overlap the longer is meant.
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
      // Hundreds of names take seconds in a text of some megabytes.
      if (text.length > longText) await takeBreak()
      if (!text.includes(key)) continue
      if (!hit) {
        hit = readHit(store, id, note)
        if (!hit || hit.kind === "code") return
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
