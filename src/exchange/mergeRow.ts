/**
 * Merges two edits of a row that were made without knowledge of each other. Whoever calls says which of them
 * yields where both have changed the same:
 *
 * | edit                                     | yields to                                             |
 * | ---------------------------------------- | ----------------------------------------------------- |
 * | of a note or line, as the server gets it | the stored row; what gave way is kept as a conflict   |
 * | of a setting, view or type               | nothing: the later one counts                         |
 * | by the user of this page                 | nothing: the row that arrived meanwhile yields to it  |
 * | late, from a page that was closed        | the stored row, which is newer                        |
 * | deletes a line                           | whoever wrote in it or moved it, earlier or later     |
 *
 * The last rule stands in the server's `blockOps.ts`, where such a line stays or comes back.
 */
import { isUnitKind, kindHolds } from "#model/blocks/blockKinds.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { mergeValue, sameValue } from "#shared/lib/sameValue.ts"
import { mergeTables } from "./mergeTables.ts"
import { jsonColumns, syncedTableEntries, type ValueColumn, valueColumns } from "./syncedTables.ts"

type Value = string | number | null
type Columns = Readonly<Record<string, Value>>

// Groups of columns

/** The columns of a block's place, which are only taken together: parts of two places make none. */
export const homeColumns = ["object_id", "part", "parent_id"] as const
export const placeColumns = [...homeColumns, "sort_key"] as const

type PlaceColumn = (typeof placeColumns)[number]
export type TextColumn = Exclude<ValueColumn<"blocks">, PlaceColumn>

/** The columns of what a block says: all that devices write, except for its place. */
export const textColumns = valueColumns("blocks").filter(
  (column): column is TextColumn => !placeColumns.includes(column as PlaceColumn),
)

/** The columns of what an object says: all that devices write, except for its time in the trash. */
export const headColumns = valueColumns("objects").filter(column => column !== "deleted_at")

/** Columns that together make one thing: a file needs its props, and a divider shows no content. */
const formColumns = ["kind", "content", "props"] as const

// Comparing

const parsed = (value: Value | undefined): unknown => {
  if (typeof value !== "string" || !/^[[{]/.test(value)) return value ?? null
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Whether two stored values are equal, as texts or as JSON with its members in any order. */
export const sameStored = (a: Value | undefined, b: Value | undefined): boolean =>
  (a ?? null) === (b ?? null) || sameValue(parsed(a), parsed(b))

const withJson: ReadonlySet<string> = new Set(
  syncedTableEntries.flatMap(([table]) => jsonColumns(table)),
)

/** Columns that are merged member by member. If both edits changed the same one, the later counts. */
const mergedValues: ReadonlySet<string> = new Set(["definition", "value", "steps"])

/** Whether a column has the same meaning in two versions of a row. */
export const sameColumn = (
  column: string,
  a: Value | undefined,
  b: Value | undefined,
  readContent = readStoredContent,
): boolean => {
  if ((a ?? null) === (b ?? null)) return true
  if (column === "kind") return (a ?? "text") === (b ?? "text")
  if (column !== "content") return withJson.has(column) && sameStored(a, b)
  // A malformed text equals the content that was made of it when it was read.
  const repaired = (json: Value | undefined) => readContent(String(json ?? "[]"))
  return sameValue(repaired(a), repaired(b))
}

// Merging

/** Properties that are sets, in which the additions of both devices are kept. */
const setProperties: ReadonlySet<string> = new Set(["aliases", "tags", "iteration"])

type Properties = Readonly<Record<string, unknown>>

interface MergedProperties {
  readonly merged: Properties
  /** The values of `next` whose properties both sides have changed. `merged` has those of `now`. */
  readonly clashes: Properties
}

/** Reads an own member, since names from files and devices can be such as `constructor`. */
const ownValue = (record: Properties, name: string): unknown =>
  Object.hasOwn(record, name) ? record[name] : undefined

/** Merges properties. Except for sets, a value counts as a whole: halves of two dates make no date. */
export const mergeProperties = (
  then: Properties,
  now: Properties,
  next: Properties,
  isEditedElsewhere: (key: string) => boolean,
  /** Whether a property of the object's type takes several values. */
  isMultiple: (key: string) => boolean = () => false,
): MergedProperties => {
  const merged = new Map(Object.entries(now))
  const clashes = new Map<string, unknown>()
  for (const key of new Set([...Object.keys(then), ...Object.keys(next)])) {
    const [old, present, wanted] = [then, now, next].map(record => ownValue(record, key))
    if (sameValue(old, wanted) || sameValue(present, wanted)) continue
    if (!sameValue(present, old) && isEditedElsewhere(key)) {
      if (setProperties.has(key) || isMultiple(key)) {
        merged.set(key, mergeValue(old, present, wanted))
      } else if (wanted !== undefined) clashes.set(key, wanted)
    } else if (wanted === undefined) merged.delete(key)
    else merged.set(key, wanted)
  }
  return { merged: Object.fromEntries(merged), clashes: Object.fromEntries(clashes) }
}

const readJson = (text: unknown): unknown =>
  typeof text === "string" ? parseJsonText(text) : undefined

/** The record in a JSON text, or an empty one. */
export const recordOf = (text: unknown): Properties => {
  const value = readJson(text)
  return isRecord(value) ? value : {}
}

/**
 * Merges two records in JSON texts if both sides have changed different members, such as the width of a
 * column and a cell. Null otherwise.
 */
const mergeMembers = (then: unknown, now: unknown, next: unknown): string | null => {
  const [old, present, wanted] = [then, now, next].map(text => {
    const value = readJson(text)
    return isRecord(value) ? value : null
  })
  if (!old || !present || !wanted) return null
  const { merged, clashes } = mergeProperties(old, present, wanted, () => true)
  return Object.keys(clashes).length > 0 ? null : JSON.stringify(merged)
}

/** Whether blocks of the kind show their content. Text in a table or a divider would be invisible. */
const showsText = (kind: Value | undefined): boolean =>
  kindHolds(kind as string | null | undefined, "text", "code", "caption")

/** Reads each content only once. A merge compares three with each other, and long ones take a while. */
const createContentReader = (): typeof readStoredContent => {
  const contents = new Map<string, InlineContent>()
  return json => {
    const content = contents.get(json) ?? readStoredContent(json)
    contents.set(json, content)
    return content
  }
}

interface MergedRow<Row> {
  readonly row: Row
  /**
   * The values of `yielding` that gave way, by column. Only `properties` is a record, with the properties that
   * both sides have changed.
   */
  readonly aside: Readonly<Record<string, unknown>>
}

interface Knowledge {
  /** Whether somebody else has changed the value in `winning`. If not, `yielding` was made from it. */
  readonly isOthers?: (column: string, property?: string) => boolean
  /** Whether a property of the object's type takes several values. */
  readonly isMultiple?: (property: string) => boolean
}

/**
 * Merges two edits that were made from `base`. A value that only one of them has changed is taken. Where
 * both have changed the same, `winning` counts. Columns that are missing in `yielding` weren't changed.
 */
export const mergeRow = <Row extends object>(
  base: Partial<Row>,
  yielding: Partial<Row>,
  winning: Row,
  { isOthers = () => true, isMultiple }: Knowledge = {},
): MergedRow<Row> => {
  const [was, yielder, winner] = [base, yielding, winning] as unknown as [Columns, Columns, Columns]
  const row: Record<string, Value> = { ...winner }
  const aside: Record<string, unknown> = {}
  const readOnce = createContentReader()
  const isSame = (column: string, one: Columns, other: Columns) =>
    sameColumn(column, one[column], other[column], readOnce)
  const isChanged = (column: string, side: Columns) =>
    column in side && !(column in was && isSame(column, was, side))
  const remaining = new Set(
    Object.keys(yielder).filter(
      column => isChanged(column, yielder) && !isSame(column, yielder, winner),
    ),
  )
  const isContested = (column: string) => isChanged(column, winner) && isOthers(column)
  const take = (columns: readonly string[], from: Columns, into: Record<string, unknown>) => {
    for (const column of columns) if (column in from) into[column] = from[column]
  }

  const moved = placeColumns.filter(column => remaining.delete(column))
  if (!placeColumns.some(isContested)) take(moved, yielder, row)
  // If a device moves a line to another parent, its old place among the siblings doesn't matter.
  else if (
    homeColumns.some(column => moved.includes(column)) &&
    !homeColumns.some(column => isChanged(column, winner))
  ) {
    take(placeColumns, { ...was, ...yielder }, row)
  } else take(moved, yielder, aside)

  const table =
    kindHolds(winner.kind as string | null, "cells") &&
    remaining.has("props") &&
    isContested("props")
      ? mergeTables(was.props, winner.props, yielder.props)
      : null
  if (table) {
    Object.assign(row, { content: table.content, props: table.props })
    if (table.isClash) take(["content", "props"], yielder, aside)
    for (const column of formColumns) remaining.delete(column)
  }

  const whole = { ...was, ...yielder }
  /** Whether one side has turned the line into something without text, and the other has written in it. */
  const isApart =
    formColumns.some(column => remaining.has(column)) &&
    !sameColumn("kind", whole.kind, winner.kind) &&
    (showsText(whole.kind)
      ? !showsText(winner.kind) && remaining.has("content") && formColumns.some(isContested)
      : isContested("content"))
  if (isApart) {
    take(formColumns, whole, aside)
    for (const column of formColumns) remaining.delete(column)
  }

  for (const column of remaining) {
    const value = yielder[column]!
    if (column === "properties") {
      const [old, now, next] = [was, winner, yielder].map(({ properties }) => recordOf(properties))
      const isOthersProperty = (key: string) => isOthers(column, key)
      const merged = mergeProperties(old!, now!, next!, isOthersProperty, isMultiple)
      const text = JSON.stringify(merged.merged)
      // A text that comes back different would count as an edit.
      row.properties = [value, winner.properties!].find(known => sameStored(text, known)) ?? text
      if (Object.keys(merged.clashes).length > 0) aside.properties = merged.clashes
    } else if (!isContested(column)) row[column] = value
    else if (mergedValues.has(column)) {
      const [old, now, next] = [was, yielder, winner].map(side => readJson(side[column]))
      const text = JSON.stringify(mergeValue(old, now, next))
      if (!sameStored(text, winner[column])) row[column] = text
    } else {
      // A content is a list, which has no members.
      const hasMembers = withJson.has(column) && column !== "content"
      const merged = hasMembers ? mergeMembers(was[column], winner[column], value) : null
      if (merged === null) aside[column] = value
      else row[column] = merged
    }
  }

  if ("kind" in aside && !isApart) {
    // A file needs its props, and under another kind nobody would see them.
    const [isFile, isOverFile] = [yielder, winner].map(({ kind }) =>
      isUnitKind(kind as string | null),
    )
    if (isFile) take(formColumns, yielder, aside)
    else if (isOverFile) aside.props = yielder.props ?? null
    take(isFile ? formColumns : isOverFile ? ["props"] : [], winner, row)
  }
  return { row: row as Row, aside }
}
