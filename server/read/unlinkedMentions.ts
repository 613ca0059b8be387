import { kindHolds } from "#model/blocks/blockKinds.ts"
import { collapseSpace } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { mentionSearch } from "#model/find/mentions.ts"
import { searchKey } from "#model/titles/titleKeys.ts"
import { readWithBreaks } from "../fairness/groupCommit.ts"
import type { TakeBreak } from "../fairness/turns.ts"
import type { LiveNote, Reader } from "./liveNotes.ts"
import { type BlockText, readContent, textsOf } from "./noteTexts.ts"
import {
  type BlockHit,
  createRoom,
  type HitsInContext,
  readHit,
  withAncestors,
} from "./searchNotes.ts"

const isMentioned = async (
  content: InlineContent,
  name: string,
  search: ReturnType<typeof mentionSearch>,
  takeBreak: TakeBreak,
): Promise<boolean> => {
  for (const node of content) {
    await takeBreak()
    if (node.type !== "text") continue
    if (node.marks?.some(({ type }) => type === "link" || type === "code")) continue
    if (await readWithBreaks(search(node.text, name), takeBreak)) return true
  }
  return false
}

const longText = 10_000

/** In characters, times names. Asking for the time at each line would take as long as comparing it with few names. */
const comparedAtOnce = 100_000

/** In characters. Longer names are skipped: searching for one can take a thousand times as long. */
const longestName = 200

type Mention = BlockHit & { readonly name: string }

interface MentionQuestion {
  readonly objectId: string
  readonly names: readonly string[]
  /** The names of other notes that contain one of these. */
  readonly longerNames: readonly string[]
  readonly limit: number
}

/** Blocks of other notes that mention a note without linking to it, each with the mentioned name. */
export const unlinkedMentions = async (
  reader: Reader,
  { objectId, names, longerNames, limit }: MentionQuestion,
): Promise<HitsInContext> => {
  const { store, takeBreak } = reader
  const search = mentionSearch(longerNames.filter(name => name.length <= longestName))
  // If two names overlap in a text, the longer one is meant.
  const wanted = [...new Set(names)]
    .map(name => ({ name, text: searchKey(collapseSpace(name)) }))
    .filter(({ text }) => text !== "" && text.length <= longestName)
    .sort((a, b) => b.text.length - a.text.length)
  const findMention = async (
    { id, text }: BlockText,
    note: LiveNote,
  ): Promise<Mention | undefined> => {
    let hit: BlockHit | null = null
    let content: InlineContent = []
    for (const { name, text: key } of wanted) {
      // In a text of some megabytes, hundreds of names take seconds.
      if (text.length > longText) await takeBreak()
      if (!text.includes(key)) continue
      if (!hit) {
        hit = readHit(store, id, note)
        if (!hit || kindHolds(hit.kind as string | null, "code")) return undefined
        content = readContent(hit.content)
      }
      if (await isMentioned(content, name, search, takeBreak)) return { ...hit, name }
    }
    return undefined
  }
  const rows: Mention[] = []
  const hasRoom = createRoom(reader.room)
  let compared = 0
  for (const note of (await reader.list()).notes) {
    if (note.id === objectId) continue
    for (const texts of textsOf(reader, note.id)) {
      for (const text of texts) {
        compared += text.text.length * wanted.length
        if (compared > comparedAtOnce) {
          compared = 0
          await takeBreak()
        }
        const isShort = text.text.length <= longText
        if (isShort && !wanted.some(name => text.text.includes(name.text))) continue
        const mention = await findMention(text, note)
        if (!mention) continue
        if (!hasRoom(mention)) return withAncestors(reader, rows)
        rows.push(mention)
        if (rows.length >= limit) return withAncestors(reader, rows)
      }
      await takeBreak()
    }
  }
  return withAncestors(reader, rows)
}
