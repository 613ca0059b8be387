/** Merges the lines of an imported text into a note, and recognizes those of an earlier import. */

import { randomUUID } from "node:crypto"
import { blockIdFor } from "#exchange/deterministicIds.ts"
import { sameStored } from "#exchange/mergeRow.ts"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { keyBetween } from "#model/blocks/orderKeys.ts"
import { contentDisplayText, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { importClient, textWriterOf } from "../history/journal.ts"
import type { Row } from "../store/buckets.ts"
import { childrenOf, emptyRow, type RowDraft, samePart, topLevelOf } from "../upload/rowDraft.ts"
import { isRowThere, type Upload } from "../upload/uploadSession.ts"

export interface ImportedLine extends Omit<BlockSpec, "children"> {
  /** An id that is computed from the text. `id` is only set if links lead to the line. */
  readonly textId: string
  readonly text: string
  readonly children: readonly ImportedLine[]
}

const lineText = (content: InlineContent, titleOf: TitleOf): string =>
  contentDisplayText(content, id => titleOf(id) ?? "").trim()

/** `count` is the number of equal lines above. */
const textIdOf = (objectId: string, text: string, props: BlockSpec["props"], count = 0): string => {
  const context = { objectId, part: "notes", templateLabel: "import", salt: String(count) }
  return blockIdFor(context, JSON.stringify([text, props?.assetId, props?.src]))
}

export const importedLines = (
  objectId: string,
  specs: readonly BlockSpec[],
  titleOf: TitleOf,
): ImportedLine[] => {
  const counts = new Map<string, number>()
  const toLine = ({ children = [], ...spec }: BlockSpec): ImportedLine => {
    const text = lineText(spec.content, titleOf)
    const first = textIdOf(objectId, text, spec.props)
    const count = counts.get(first) ?? 0
    counts.set(first, count + 1)
    const textId = count === 0 ? first : textIdOf(objectId, text, spec.props, count)
    return { ...spec, textId, text, children: children.map(toLine) }
  }
  return specs.map(toLine)
}

const wordsOf = (text: string): string[] =>
  text.toLowerCase().match(/[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|[\p{L}\p{N}]+/gu) ?? []

/** Whether at least half of the earlier words are still in the text. */
export const isLaterVersion = (text: string, earlier: string): boolean => {
  const remaining = new Map<string, number>()
  for (const word of wordsOf(text)) remaining.set(word, (remaining.get(word) ?? 0) + 1)
  const words = wordsOf(earlier)
  const kept = words.filter(word => {
    const count = remaining.get(word) ?? 0
    remaining.set(word, count - 1)
    return count > 0
  })
  return kept.length > 0 && kept.length * 2 >= words.length
}

interface LinePlace {
  readonly objectId: string
  readonly part: string
  readonly parentId: string | null
}

/** Returns a function that gives order keys to new lines: behind the line `above`, or at the end. */
export const createLinePlaces = (rows: RowDraft) => {
  /** The keys below each parent, read only once, since thousands of lines can follow. */
  const keysOf = new Map<string, string[]>()
  return ({ objectId, part, parentId }: LinePlace, above: Row | null | undefined): string => {
    const place = parentId ?? `${objectId} ${part}`
    let keys = keysOf.get(place)
    if (!keys) {
      const siblings =
        parentId === null ? topLevelOf(rows, objectId, part) : childrenOf(rows, parentId)
      keysOf.set(place, (keys = siblings.map(row => String(row.sort_key))))
    }
    const isSibling = above?.object_id === objectId && above.parent_id === parentId
    const lower = isSibling ? String(above.sort_key) : above === null ? null : (keys.at(-1) ?? null)
    const after = lower === null ? -1 : keys.findLastIndex(key => key <= lower)
    const key = keyBetween(lower, keys[after + 1] ?? null) ?? lower ?? "a0"
    keys.splice(after + 1, 0, key)
    return key
  }
}

const part = "notes"

function* allOf(lines: readonly ImportedLine[]): Generator<ImportedLine> {
  for (const line of lines) {
    yield line
    yield* allOf(line.children)
  }
}

/** How many lines below the last known one are searched for the earlier version of a changed line. */
const longestGap = 20

const columnsOf = ({ kind, content, props }: ImportedLine) => ({
  kind: kind ?? "text",
  content: JSON.stringify(content),
  props: props ? JSON.stringify(props) : null,
})

/**
 * Writes the text of a file into its note and returns whether the note has changed. If an earlier import
 * has brought the note, only the file's changes since are written. What somebody has written, changed or
 * deleted here stays so.
 */
export const mergeLines = (
  upload: Upload,
  objectId: string,
  lines: readonly ImportedLine[],
): boolean => {
  const { rows, store } = upload
  const spaceId = rows.read("objects", objectId)?.space_id ?? null
  const present = rows.blocksBy("object_id", objectId).filter(row => samePart(row.part, part))
  const titleOf = (id: string) => {
    const title = rows.read("objects", id)?.title
    return typeof title === "string" ? title : undefined
  }
  const textOf = (row: Row): string => lineText(readStoredContent(String(row.content)), titleOf)

  /** The existing rows of the file's lines. They can be deleted or in another note by now. */
  const known = new Map<ImportedLine, Row>()
  const taken = new Set<string>()
  const match = (line: ImportedLine, row: Row) => {
    known.set(line, row)
    taken.add(row.id)
  }
  const all = [...allOf(lines)]
  for (const line of all) {
    const linked = line.id === undefined ? undefined : rows.read("blocks", line.id)
    // Two files can have blocks with the same id.
    const row = linked?.object_id === objectId ? linked : rows.read("blocks", line.textId)
    // If the note has no lines at all any more, the whole text is written again.
    if (row && (present.length > 0 || isRowThere(row))) match(line, row)
  }
  const byText = new Map<string, Row[]>()
  if (present.length > 0 && known.size < all.length) {
    for (const row of present.filter(({ id }) => !taken.has(id))) {
      const text = textOf(row)
      byText.set(text, [...(byText.get(text) ?? []), row])
    }
  }
  for (const line of all) {
    const row = line.text && !known.has(line) ? byText.get(line.text)?.shift() : undefined
    if (row) match(line, row)
  }

  /** Finds the earlier version of a line that was changed in the file, if nobody has edited it here. */
  const findEarlier = (line: ImportedLine, gap: readonly Row[]): Row | undefined =>
    gap.find(row => {
      if (line.kind === "diagram" && row.kind === "diagram") {
        const props = parseJsonText(row.props as string | null) as BlockProps
        return textIdOf(objectId, textOf(row), props) === row.id
      }
      return textWriterOf(store, row.id) === importClient && isLaterVersion(line.text, textOf(row))
    })

  const placeOf = createLinePlaces(rows)
  let isChanged = false
  const write = (row: Row) => {
    rows.write("blocks", row)
    isChanged = true
  }
  const insert = (line: ImportedLine, parentId: string | null, above: Row | null | undefined) => {
    const isFree = (id: string | undefined): id is string =>
      id !== undefined && !rows.isTaken("blocks", id) && !isRowThere(rows.read("blocks", id))
    const id = [line.id, line.textId].find(isFree) ?? randomUUID()
    const row: Row = {
      ...emptyRow("blocks", id),
      space_id: spaceId,
      object_id: objectId,
      parent_id: parentId,
      sort_key: placeOf({ objectId, part, parentId }, above),
      part,
      ...columnsOf(line),
    }
    write(row)
    return row
  }
  const update = (line: ImportedLine, row: Row) => {
    const columns = columnsOf(line)
    const isSame = Object.entries(columns).every(([name, value]) => sameStored(row[name], value))
    if (!isSame) write({ ...row, ...columns })
  }

  const siblingsOf = new Map<string | null, Row[]>()
  for (const row of present.toSorted((a, b) =>
    String(a.sort_key) < String(b.sort_key) ? -1 : 1,
  )) {
    const parent = row.parent_id as string | null
    const siblings = siblingsOf.get(parent)
    if (siblings) siblings.push(row)
    else siblingsOf.set(parent, [row])
  }
  const merge = (level: readonly ImportedLine[], parentId: string | null): void => {
    const siblings = siblingsOf.get(parentId) ?? []
    const places = new Map(siblings.map(({ id }, at) => [id, at]))
    const placeIn = (row: Row | undefined) => places.get(row?.id ?? "")
    const first = level.map(line => placeIn(known.get(line))).find(at => at !== undefined)
    // New lines above existing ones stay above them. If all lines are new, they come last.
    let above = first === undefined ? undefined : (siblings[first - 1] ?? null)
    let next = first === undefined ? siblings.length : 0
    for (const line of level) {
      const gap = siblings.slice(next, next + longestGap)
      const end = gap.findIndex(({ id }) => taken.has(id))
      const same = known.get(line)
      const earlier = same ? undefined : findEarlier(line, end < 0 ? gap : gap.slice(0, end))
      const here = same ?? earlier
      const isUntouched = isRowThere(same) && textWriterOf(store, same.id) === importClient
      if (here && (earlier || isUntouched)) update(line, here)
      if (here) taken.add(here.id)
      const row = here ?? insert(line, parentId, above)
      const at = placeIn(here)
      if (at !== undefined) next = at + 1
      if (at !== undefined || !here) above = row
      merge(line.children, row.id)
    }
  }
  merge(lines, null)
  return isChanged
}
