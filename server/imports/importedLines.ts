/** The lines of an imported text, and how those of an earlier import are recognised in a note. */

import { blockIdFor } from "#exchange/deterministicIds.ts"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { contentDisplayText, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { importClient, textWriterOf, writerOf } from "../history/historyPoints.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type RowDraft, readBlocks, samePart } from "../upload/rowDraft.ts"
import { isRowThere } from "../upload/uploadSession.ts"
import { withNewIds } from "./newIds.ts"
import { isNoteBlank } from "./planLibrary.ts"

export interface ImportedLine extends Omit<BlockSpec, "children"> {
  /** An id that is computed from the text. `id` is only set if links lead to the line. */
  readonly textId: string
  readonly text: string
  readonly children: readonly ImportedLine[]
}

/** The text by which a line is recognised. Indentation doesn't count: the first imports didn't keep it. */
const lineText = (content: InlineContent, titleOf: TitleOf): string =>
  contentDisplayText(content, id => titleOf(id) ?? "")
    .replace(/\n[^\S\n]+/g, "\n")
    .trim()

/** The part of a note that gets the lines. */
export const part = "notes"

/** `count` is the number of equal lines above. */
const textIdOf = (objectId: string, text: string, props: BlockSpec["props"], count = 0): string => {
  const context = { objectId, part, templateLabel: "import", salt: String(count) }
  return blockIdFor(context, JSON.stringify([text, props?.assetId, props?.src]))
}

/** `lineIds` has the present ids of lines that were here before a link led to them. */
export const importedLines = (
  objectId: string,
  specs: readonly BlockSpec[],
  titleOf: TitleOf,
  lineIds: ReadonlyMap<string, string> = new Map(),
): ImportedLine[] => {
  const counts = new Map<string, number>()
  const toLine = ({ children = [], ...spec }: BlockSpec): ImportedLine => {
    const text = lineText(spec.content, titleOf)
    const first = textIdOf(objectId, text, spec.props)
    const count = counts.get(first) ?? 0
    counts.set(first, count + 1)
    const textId = count === 0 ? first : textIdOf(objectId, text, spec.props, count)
    const below = children.map(toLine)
    if (lineIds.size === 0) return { ...spec, textId, text, children: below }
    const linked = withNewIds(spec, id => lineIds.get(id)) as typeof spec
    return { ...linked, textId, text: lineText(linked.content, titleOf), children: below }
  }
  return specs.map(toLine)
}

/** The words of a text. Signs within them don't count: some were taken for markup in earlier imports. */
const wordsOf = (text: string): string[] =>
  text
    .toLowerCase()
    .replace(/(?<=[\p{L}\p{N}])[`*'’](?=[\p{L}\p{N}])/gu, "")
    .match(/[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|[\p{L}\p{N}]+/gu) ?? []

/** The share of a text's words that are still in a later text. Null if it has none. */
export const keptShare = (text: string, earlier: string): number | null => {
  const remaining = new Map<string, number>()
  for (const word of wordsOf(text)) remaining.set(word, (remaining.get(word) ?? 0) + 1)
  const words = wordsOf(earlier)
  const kept = words.filter(word => {
    const count = remaining.get(word) ?? 0
    remaining.set(word, count - 1)
    return count > 0
  })
  return words.length > 0 ? kept.length / words.length : null
}

/** Whether at least half of the earlier words are still in the text. */
export const isLaterVersion = (text: string, earlier: string): boolean =>
  (keptShare(text, earlier) ?? 0) >= 0.5

export function* allOf(lines: readonly ImportedLine[]): Generator<ImportedLine> {
  for (const line of lines) {
    yield line
    yield* allOf(line.children)
  }
}

/** How many equal lines of a note are told apart. */
const mostEqual = 20

/** How many lines below the last known one are searched for the earlier version of a changed line. */
const longestGap = 20

/** A line of a file as its last import has left it. */
export interface BroughtLine {
  readonly rowId: string
  /** Whether somebody has edited it here, if only by ticking it. The import can have changed it since. */
  readonly isEdited: boolean
  readonly isMoved: boolean
}

/** The lines of a file by the ids of their texts, in their order. */
export type LastImport = ReadonlyMap<string, BroughtLine>

const statements = perStore(({ db }: Pick<Store, "db">) => ({
  lastLines: db
    .prepare<[string], string>("SELECT lines FROM imported_files WHERE file_id = ?")
    .pluck(),
  keepLines: db.prepare<[string, string]>(
    "INSERT OR REPLACE INTO imported_files (file_id, lines) VALUES (?, ?)",
  ),
}))

/** A text alone is the id of both the text and the row. */
type StoredLine =
  string | readonly [textId: string, rowId: string, isEdited?: boolean, isMoved?: boolean]

const readLastImport = (store: Pick<Store, "db">, fileId: string): LastImport | null => {
  const stored = statements(store).lastLines.get(fileId)
  if (stored === undefined) return null
  const lines = JSON.parse(stored) as readonly StoredLine[]
  return new Map(
    lines.map(line => {
      const [textId, rowId, isEdited = false, isMoved = false] =
        typeof line === "string" ? [line, line] : line
      return [textId, { rowId, isEdited, isMoved }]
    }),
  )
}

/** Must be called after the lines are written, as an interrupted import begins again. */
export const keepLastImport = (store: Store, fileId: string, brought: LastImport): void => {
  const lines = Array.from(brought, ([textId, { rowId, isEdited, isMoved }]): StoredLine => {
    if (isEdited || isMoved) return [textId, rowId, isEdited, isMoved]
    return textId === rowId ? textId : [textId, rowId]
  })
  statements(store).keepLines.run(fileId, JSON.stringify(lines))
}

export interface ImportedFile {
  readonly objectId: string
  readonly lines: readonly ImportedLine[]
  /** Not given for texts that aren't imported again. */
  readonly fileId?: string
  /** The ids of other files in the same note. Their lines aren't this file's, even if they say the same. */
  readonly besides?: readonly string[]
}

/** Whether an import changes a note only by its text: it has text here, or somebody has edited its properties. */
export const isOnlyTextChanged = (store: Pick<Store, "db">, objectId: string): boolean =>
  textWriterOf(store, "objects", objectId) !== importClient || !isNoteBlank(store, objectId)

interface NoteReader {
  readonly rows: Pick<RowDraft, "read" | "eachBlock">
  readonly store: Pick<Store, "db">
}

/** Finds the existing lines that an import of the file would change, without writing anything. */
export function* recogniseLines(
  { rows, store }: NoteReader,
  { objectId, lines, fileId, besides = [] }: ImportedFile,
) {
  const stored = yield* readBlocks(rows, "object_id", objectId)
  const present = stored.filter(row => samePart(row.part, part))
  const others = new Set(
    besides.flatMap(id =>
      Array.from(readLastImport(store, id)?.values() ?? [], line => line.rowId),
    ),
  )
  const titleOf = (id: string) => {
    const title = rows.read("objects", id)?.title
    return typeof title === "string" ? title : undefined
  }
  const textOf = (row: Row): string => lineText(readStoredContent(String(row.content)), titleOf)

  const lastImport = fileId === undefined ? null : readLastImport(store, fileId)
  const lastRows = new Map(Array.from(lastImport?.values() ?? [], line => [line.rowId, line]))
  /** Whether nobody has edited the line here. */
  const isUntouched = ({ id }: Row): boolean =>
    textWriterOf(store, "blocks", id) === importClient && !lastRows.get(id)?.isEdited
  const isUnmoved = ({ id }: Row): boolean =>
    writerOf(store, "blocks", id) === importClient && !lastRows.get(id)?.isMoved
  /** Whether the line still says what the last import has brought, although somebody may have ticked it. */
  const saysTheSame = (row: Row): boolean => {
    if (isUntouched(row)) return true
    const text = textOf(row)
    const props = parseJsonText(row.props as string | null) as BlockProps
    return Array.from({ length: mostEqual }).some(
      (_, count) => lastImport?.get(textIdOf(objectId, text, props, count))?.rowId === row.id,
    )
  }
  /** Whether the last import of this file has brought the line. Imports before 2027 didn't store that. */
  const isFromFile = ({ id }: Row): boolean =>
    lastImport ? lastRows.has(id) : isOnlyFile && writerOf(store, "blocks", id) === importClient

  /** False for a day's note, whose lines can come from another application. */
  const isOnlyFile = fileId === objectId

  /** The existing rows of the file's lines. They can be deleted or in another note by now. */
  const known = new Map<ImportedLine, Row>()
  const taken = new Set<string>()
  const match = (line: ImportedLine, row: Row | undefined) => {
    if (!row || taken.has(row.id)) return
    // Imports before 2 January 2027 gave one line to two files of a day that said the same.
    if (others.has(row.id) && !lastRows.has(row.id)) return
    // If the note has no lines at all any more, the whole text is written again.
    if (present.length === 0 && !isRowThere(row)) return
    known.set(line, row)
    taken.add(row.id)
  }

  // First by the last import, by the ids in links, and by equal texts.
  const all = [...allOf(lines)]
  const unknown = () => all.filter(line => !known.has(line))
  for (const line of all) {
    yield
    const rowId = lastImport ? lastImport.get(line.textId)?.rowId : line.textId
    if (rowId !== undefined) match(line, rows.read("blocks", rowId))
  }
  for (const line of unknown()) {
    yield
    const linked = line.id === undefined ? undefined : rows.read("blocks", line.id)
    const isChangeable = !lastImport || (isRowThere(linked) && isUntouched(linked))
    // Two files can have blocks with the same id.
    if (linked?.object_id === objectId && isChangeable) match(line, linked)
  }
  const byText = new Map<string, Row[]>()
  if (present.length > 0 && known.size < all.length) {
    for (const row of present.filter(({ id }) => !taken.has(id))) {
      yield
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
        return (lastImport ? lastImport.get(textId)?.rowId : textId) === row.id
      }
      return (
        (lastImport ? isFromFile(row) : isOnlyFile) &&
        isLaterVersion(line.text, textOf(row)) &&
        saysTheSame(row)
      )
    })

  // Then by their places, level by level.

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
  /** Lines whose text was changed in the file, and not here. */
  const changed = new Set<ImportedLine>()
  function* matchLevel(
    level: readonly ImportedLine[],
    parentId: string | null | undefined,
  ): Steps<void> {
    const siblings = parentId === undefined ? [] : (siblingsOf.get(parentId) ?? [])
    const places = new Map(siblings.map(({ id }, at) => [id, at]))
    const placeIn = (row: Row | undefined) => places.get(row?.id ?? "")
    const isAnyKnown = level.some(line => placeIn(known.get(line)) !== undefined)
    let next = isAnyKnown ? 0 : siblings.findIndex(isFromFile)
    if (next < 0) next = siblings.length
    for (const line of level) {
      yield
      if (!known.has(line)) {
        const gap = siblings.slice(next, next + longestGap)
        const end = gap.findIndex(({ id }) => taken.has(id))
        match(line, findEarlier(line, end < 0 ? gap : gap.slice(0, end)))
        if (known.has(line)) changed.add(line)
      }
      const at = placeIn(known.get(line))
      if (at !== undefined) next = at + 1
    }
    for (const line of level) yield* matchLevel(line.children, known.get(line)?.id)
  }
  yield* matchLevel(lines, null)

  // At last by their order in the file, since a line can have been moved here.
  const lastOrder = [...lastRows.keys()]
  const lastPlaces = new Map(lastOrder.map((id, at) => [id, at]))
  let above = -1
  for (const line of lastImport ? all : []) {
    yield
    if (!known.has(line)) {
      const gap = lastOrder.slice(above + 1, above + 1 + longestGap)
      const end = gap.findIndex(id => taken.has(id))
      const waiting = (end < 0 ? gap : gap.slice(0, end))
        .map(id => rows.read("blocks", id))
        .filter(isRowThere)
      match(line, findEarlier(line, waiting))
      if (known.has(line)) changed.add(line)
      // A line that was edited here, and still has all words of the one in the file, stays as it is.
      const text = line.text.replace(/\(\([\da-f-]{36}\)\)/g, "")
      match(line, known.get(line) ?? waiting.find(row => keptShare(textOf(row), text) === 1))
    }
    above = lastPlaces.get(known.get(line)?.id ?? "") ?? above
  }
  /** The line's place in the file at its last import. Undefined if that isn't known. */
  const lastPlaceOf = ({ id }: Row): number | undefined => lastPlaces.get(id)
  const isNewFile = !lastImport
  const tests = { isNewFile, isFromFile, isUntouched, isUnmoved, lastPlaceOf, textOf }
  return { present, others, siblingsOf, known, changed, ...tests }
}
