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
import { importClient, textWriterOf, writerOf } from "../history/historyPoints.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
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

/** The rows of a file's lines by the ids of their texts, as its last import has left them. */
type LastImport = ReadonlyMap<string, string>

const statements = perStore(({ db }) => ({
  lastLines: db
    .prepare<[string], string>("SELECT lines FROM imported_files WHERE file_id = ?")
    .pluck(),
  keepLines: db.prepare<[string, string]>(
    "INSERT OR REPLACE INTO imported_files (file_id, lines) VALUES (?, ?)",
  ),
}))

type StoredLine = string | readonly [textId: string, rowId: string]

const readLastImport = (store: Store, fileId: string): LastImport | null => {
  const stored = statements(store).lastLines.get(fileId)
  if (stored === undefined) return null
  const lines = JSON.parse(stored) as readonly StoredLine[]
  return new Map(lines.map(line => (typeof line === "string" ? [line, line] : line)))
}

/** Must be called after the lines are written, as an interrupted import begins again. */
export const keepLastImport = (store: Store, fileId: string, rows: LastImport): void => {
  const lines = Array.from(
    rows,
    ([textId, rowId]): StoredLine => (textId === rowId ? textId : [textId, rowId]),
  )
  statements(store).keepLines.run(fileId, JSON.stringify(lines))
}

interface ImportedFile {
  readonly objectId: string
  readonly lines: readonly ImportedLine[]
  /** Not given for texts that aren't imported again. */
  readonly fileId?: string
}

/**
 * Writes the text of a file into its note: everything at first, and later only what has changed in the file
 * since its last import. What somebody has written, changed or deleted here stays so. If both have changed a
 * line, both lines stand.
 */
export const mergeLines = (upload: Upload, { objectId, lines, fileId }: ImportedFile) => {
  const { rows, store } = upload
  const spaceId = rows.read("objects", objectId)?.space_id ?? null
  const present = rows.blocksBy("object_id", objectId).filter(row => samePart(row.part, part))
  const titleOf = (id: string) => {
    const title = rows.read("objects", id)?.title
    return typeof title === "string" ? title : undefined
  }
  const textOf = (row: Row): string => lineText(readStoredContent(String(row.content)), titleOf)
  const isUntouched = ({ id }: Row): boolean => textWriterOf(store, id) === importClient

  const lastImport = fileId === undefined ? null : readLastImport(store, fileId)
  const lastRows = new Set(lastImport?.values())
  /** Whether the last import of this file has brought the line. Imports before 2027 didn't store that. */
  const isFromFile = ({ id }: Row): boolean =>
    lastImport ? lastRows.has(id) : fileId === objectId && writerOf(store, id) === importClient

  // First, the lines are recognised: by the last import, by the ids in links, and by equal texts.

  /** The existing rows of the file's lines. They can be deleted or in another note by now. */
  const known = new Map<ImportedLine, Row>()
  const taken = new Set<string>()
  const match = (line: ImportedLine, row: Row | undefined) => {
    // If the note has no lines at all any more, the whole text is written again.
    if (!row || taken.has(row.id) || (present.length === 0 && !isRowThere(row))) return
    known.set(line, row)
    taken.add(row.id)
  }
  const all = [...allOf(lines)]
  const unknown = () => all.filter(line => !known.has(line))
  for (const line of all) {
    const rowId = lastImport ? lastImport.get(line.textId) : line.textId
    if (rowId !== undefined) match(line, rows.read("blocks", rowId))
  }
  for (const line of unknown()) {
    const linked = line.id === undefined ? undefined : rows.read("blocks", line.id)
    const isChangeable = !lastImport || (isRowThere(linked) && isUntouched(linked))
    // Two files can have blocks with the same id.
    if (linked?.object_id === objectId && isChangeable) match(line, linked)
  }
  const byText = new Map<string, Row[]>()
  if (present.length > 0 && known.size < all.length) {
    for (const row of present.filter(({ id }) => !taken.has(id))) {
      const text = textOf(row)
      byText.set(text, [...(byText.get(text) ?? []), row])
    }
  }
  for (const line of unknown()) if (line.text) match(line, byText.get(line.text)?.shift())

  /** Finds the earlier version of a line that was changed in the file, if nobody has edited it here. */
  const findEarlier = (line: ImportedLine, gap: readonly Row[]): Row | undefined =>
    gap.find(row => {
      if (line.kind === "diagram" && row.kind === "diagram") {
        const props = parseJsonText(row.props as string | null) as BlockProps
        const textId = textIdOf(objectId, textOf(row), props)
        return (lastImport ? lastImport.get(textId) : textId) === row.id
      }
      return (
        isUntouched(row) &&
        (!lastImport || isFromFile(row)) &&
        isLaterVersion(line.text, textOf(row))
      )
    })

  // Then the lines are written, level by level.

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

  const move = (id: string, parentId: string | null, above: Row | null | undefined): Row => {
    const sortKey = placeOf({ objectId, part, parentId }, above)
    const row = { ...rows.read("blocks", id)!, parent_id: parentId, sort_key: sortKey }
    write(row)
    return row
  }

  /** The lines of the note by their parents. */
  const siblingsOf = new Map<string | null, Row[]>()
  for (const row of present.toSorted((a, b) =>
    String(a.sort_key) < String(b.sort_key) ? -1 : 1,
  )) {
    const parent = row.parent_id as string | null
    const siblings = siblingsOf.get(parent)
    if (siblings) siblings.push(row)
    else siblingsOf.set(parent, [row])
  }
  /** The row of each line of the file, for the next import. */
  const brought = new Map<string, string>()
  /** Lines that were changed in the file, and not here. */
  const changed = new Set<ImportedLine>()
  const merge = (level: readonly ImportedLine[], parentId: string | null): void => {
    const siblings = siblingsOf.get(parentId) ?? []
    const places = new Map(siblings.map(({ id }, at) => [id, at]))
    const placeIn = (row: Row | undefined) => places.get(row?.id ?? "")
    const isAnyKnown = level.some(line => placeIn(known.get(line)) !== undefined)
    let next = isAnyKnown ? 0 : siblings.findIndex(isFromFile)
    if (next < 0) next = siblings.length
    for (const line of level) {
      if (!known.has(line)) {
        const gap = siblings.slice(next, next + longestGap)
        const end = gap.findIndex(({ id }) => taken.has(id))
        match(line, findEarlier(line, end < 0 ? gap : gap.slice(0, end)))
        if (known.has(line)) changed.add(line)
      }
      const at = placeIn(known.get(line))
      if (at !== undefined) next = at + 1
    }
    const first = level.map(line => placeIn(known.get(line))).find(at => at !== undefined)
    // New lines above existing ones stay above them. If all lines are new, they come last.
    let above = first === undefined ? siblings.findLast(isFromFile) : (siblings[first - 1] ?? null)
    const isParentThere = parentId === null || isRowThere(rows.read("blocks", parentId))
    let lastPlace = -1
    for (const line of level) {
      const here = known.get(line)
      if (isRowThere(here) && (changed.has(line) || isUntouched(here))) update(line, here)
      const at = placeIn(here)
      // The line has moved in the file, and nobody has moved it here.
      const isMoved =
        isParentThere &&
        isRowThere(here) &&
        here.object_id === objectId &&
        (at === undefined || at < lastPlace) &&
        writerOf(store, here.id) === importClient
      if (at !== undefined && !isMoved) lastPlace = Math.max(lastPlace, at)
      const row = isMoved ? move(here.id, parentId, above) : (here ?? insert(line, parentId, above))
      brought.set(line.textId, row.id)
      if (at !== undefined || isMoved || !here) above = row
      merge(line.children, row.id)
    }
  }
  merge(lines, null)

  // Finally, the lines are deleted that are no longer in the file, and that nobody has edited here.

  const gone = present.filter(
    row => !taken.has(row.id) && isFromFile(row) && writerOf(store, row.id) === importClient,
  )
  const text = all.map(line => line.text).join("\n")
  const earlier = gone.length > 0 ? present.filter(isFromFile).map(textOf).join("\n") : ""
  // Another folder of the same name can have a file of the same name.
  const isSameFile =
    all.length === 0 ||
    !earlier.trim() ||
    isLaterVersion(text, earlier) ||
    isLaterVersion(earlier, text)
  if (isSameFile) {
    for (const row of gone) write({ ...row, deleted_at: upload.now })
  }
  return { isChanged, brought }
}
