import type { LockContext } from "@powersync/common"
import { isRecord } from "#shared/lib/isRecord.ts"
import { currentSpaceId, currentUserId, syncDatabase } from "../sync/syncDatabase.ts"
import { isNewerThan, rebaseEdit } from "./editBases.ts"
import { insertRow } from "./insertRow.ts"
import { type WriteArgs, writeTransaction } from "./requestQueue.ts"

/**
 * One row of a setting. Settings with several items have a row for each, so that two devices that
 * change different items both keep their change.
 */
interface SettingEntry {
  readonly item: string
  readonly value: unknown
}

interface SettingRow extends SettingEntry {
  readonly id: string
  readonly updated_at: string | null
}

/** "user" settings belong to the user; every other scope is the space. */
export type SettingScope = "space" | "user"

const tableOf = (scope: SettingScope) =>
  scope === "user"
    ? ({ table: "user_settings", owner: "user_id" } as const)
    : ({ table: "space_settings", owner: "space_id" } as const)

type Members = Readonly<Record<string, unknown>>

const entriesOf = (value: unknown, prefix = ""): SettingEntry[] =>
  isRecord(value)
    ? Object.entries(value).map(([name, member]) => ({ item: prefix + name, value: member }))
    : []

const hasText = (value: unknown, name: string): value is Members =>
  isRecord(value) && typeof value[name] === "string"

interface SettingForm {
  split(value: unknown): SettingEntry[]
  /** Builds the value from its rows, of which there is at least one. */
  join(rows: readonly SettingEntry[]): unknown
  /**
   * For settings whose entries have an order: moves an entry that was added behind `known` others
   * behind those that are stored now.
   */
  place?(value: unknown, known: number, stored: readonly SettingEntry[]): unknown
}

const whole: SettingForm = {
  split: value => [{ item: "", value }],
  join: rows => (rows.find(row => row.item === "") ?? rows[0]!).value,
}

const membersForm: SettingForm = {
  split: value => entriesOf(value),
  join: rows => Object.fromEntries(rows.map(row => [row.item, row.value])),
}

const classPrefix = "type:"

const posOf = (value: unknown): number =>
  isRecord(value) && typeof value.pos === "number" ? value.pos : 0

/** The keys whose values lie in several rows. */
const forms: Readonly<Record<string, SettingForm>> = {
  views: membersForm,
  defaultTemplates: membersForm,

  noteLayouts: {
    split: value => {
      if (!isRecord(value)) return []
      const system = value.system === undefined ? [] : [{ item: "system", value: value.system }]
      return [...system, ...entriesOf(value.types, classPrefix)]
    },
    join: rows => {
      const system = rows.find(row => row.item === "system")
      const types = rows.filter(row => row.item.startsWith(classPrefix))
      return {
        ...(system && { system: system.value }),
        ...(types.length > 0 && {
          types: Object.fromEntries(
            types.map(row => [row.item.slice(classPrefix.length), row.value]),
          ),
        }),
      }
    },
  },

  healthHistory: {
    split: value => {
      if (!Array.isArray(value)) return whole.split(value)
      return value
        .filter(entry => hasText(entry, "date"))
        .map(entry => ({ item: entry.date as string, value: entry }))
    },
    join: rows => [...rows].sort((a, b) => a.item.localeCompare(b.item)).map(row => row.value),
  },

  userThemes: {
    split: value => {
      if (!Array.isArray(value)) return whole.split(value)
      return value.flatMap((theme, pos) =>
        hasText(theme, "id") ? [{ item: theme.id as string, value: { pos, theme } }] : [],
      )
    },
    join: rows => {
      const placed = rows.map(row => (isRecord(row.value) ? row.value : {}))
      return placed.sort((a, b) => posOf(a) - posOf(b)).map(entry => entry.theme)
    },
    // An entry that was added at the end of the known list goes to the end of the stored one.
    place: (value, known, stored) => {
      const pos = posOf(value)
      const next = Math.max(known, ...stored.map(row => posOf(row.value) + 1))
      return pos < known ? value : { ...(value as Members), pos: pos - known + next }
    },
  },
}

const formOf = (key: string): SettingForm => (Object.hasOwn(forms, key) ? forms[key]! : whole)

/** Fails when the text isn't JSON. If two entries have the same item, the last one counts. */
export const splitSettingValue = (key: string, json: string): SettingEntry[] => {
  const entries = formOf(key).split(JSON.parse(json))
  return [...new Map(entries.map(entry => [entry.item, entry])).values()]
}

export const joinSettingRows = (key: string, rows: readonly SettingEntry[]): string | null =>
  rows.length > 0 ? JSON.stringify(formOf(key).join(rows)) : null

/** The rows to write and the items to delete, so that the stored rows become the wanted ones. */
const diffSettingRows = (
  stored: readonly SettingEntry[],
  wanted: readonly SettingEntry[],
): { upserts: SettingEntry[]; deletes: string[] } => {
  const texts = new Map(stored.map(entry => [entry.item, JSON.stringify(entry.value)]))
  const items = new Set(wanted.map(entry => entry.item))
  return {
    upserts: wanted.filter(({ item, value }) => texts.get(item) !== JSON.stringify(value)),
    deletes: [...texts.keys()].filter(item => !items.has(item)),
  }
}

interface StoredEntry {
  readonly item: string | null
  /** JSON text. */
  readonly value: string
}

const readSettingRows = async (
  db: Pick<LockContext, "getAll">,
  key: string,
  scope: SettingScope,
): Promise<SettingRow[]> => {
  const rows = await db.getAll<Omit<SettingRow, "item" | "value"> & StoredEntry>(
    `SELECT id, item, value, updated_at FROM ${tableOf(scope).table} WHERE key = ? ORDER BY item, id`,
    [key],
  )
  return rows.map(row => ({ ...row, item: row.item ?? "", value: JSON.parse(row.value) }))
}

/** The whole value as JSON text, null when nothing is stored. */
export const readSetting = async (
  db: Pick<LockContext, "getAll">,
  key: string,
  scope: SettingScope,
): Promise<string | null> => joinSettingRows(key, await readSettingRows(db, key, scope))

const byItem = (entries: readonly SettingEntry[]): Members =>
  Object.fromEntries(entries.map(({ item, value }) => [item, value]))

interface NewSetting extends Pick<WriteArgs, "late"> {
  readonly key: string
  readonly scope: SettingScope
  /** JSON text, like `seen`. */
  readonly value: string
  /** The value that the new one was made from. Changes that others have made since then stay. */
  readonly seen?: string
}

/** Writes only the rows that differ, inside the caller's write transaction. */
export const writeSettingRows = async (
  tx: LockContext,
  { key, scope, value, seen, late, ownerId }: NewSetting & { readonly ownerId: string },
): Promise<void> => {
  const { table, owner } = tableOf(scope)
  const stored = await readSettingRows(tx, key, scope)
  const storedItems = new Map(stored.map(row => [row.item, row]))
  const edited = splitSettingValue(key, value)
  const rebased = (before: string) => {
    const sides = {
      seen: byItem(splitSettingValue(key, before)),
      edited: byItem(edited),
      stored: byItem(stored),
    }
    const entries = entriesOf(rebaseEdit(sides, late !== undefined))
    const { place } = formOf(key)
    if (!place) return entries
    const known = Object.keys(sides.seen).length
    const isAdded = ({ item }: SettingEntry) => !(item in sides.seen) && !(item in sides.stored)
    return entries.map(entry =>
      isAdded(entry) ? { ...entry, value: place(entry.value, known, stored) } : entry,
    )
  }
  const { upserts, deletes } = diffSettingRows(stored, seen === undefined ? edited : rebased(seen))
  const isKept = (row: SettingRow) => seen === undefined && isNewerThan(row, late)
  const now = new Date().toISOString()
  for (const { item, value } of upserts) {
    const row = storedItems.get(item)
    if (row && isKept(row)) continue
    const text = JSON.stringify(value)
    if (row) {
      await tx.execute(`UPDATE ${table} SET value = ?, updated_at = ? WHERE id = ?`, [
        text,
        now,
        row.id,
      ])
    } else {
      const owned = { id: crypto.randomUUID(), [owner]: ownerId, version: 0, updated_at: now }
      await insertRow(tx, table, { ...owned, key, item, value: text })
    }
  }
  for (const item of deletes) {
    const row = storedItems.get(item)!
    if (!isKept(row)) await tx.execute(`DELETE FROM ${table} WHERE id = ?`, [row.id])
  }
}

export const getSetting = async ({
  key,
  scope,
}: Pick<NewSetting, "key" | "scope">): Promise<{ value: string | null }> => ({
  value: await readSetting(syncDatabase, key, scope),
})

interface AskedSetting extends Omit<NewSetting, "seen">, WriteArgs {
  /** A function is called when the write's turn has come, after all earlier writes. */
  readonly seen?: string | (() => string)
}

export const setSetting = async ({ seen, ...setting }: AskedSetting) => {
  const ownerId = setting.scope === "user" ? currentUserId() : currentSpaceId()
  await writeTransaction(tx => {
    const before = typeof seen === "function" ? seen() : seen
    return writeSettingRows(tx, { ...setting, ownerId, ...(before && { seen: before }) })
  })
  return {}
}
