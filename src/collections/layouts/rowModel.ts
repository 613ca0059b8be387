/** The rows of a table, list or gallery: heads of groups, objects, and fields for new objects. */
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { ViewGroup } from "../views/viewGroups.ts"

/**
 * `key` tells rows apart across the whole view, hence the group's key in each of them.
 */
export type DatabaseRow =
  | { readonly kind: "group"; readonly key: string; readonly group: ViewGroup }
  | { readonly kind: "object"; readonly key: string; readonly object: ObjectRecord }
  | { readonly kind: "cards"; readonly key: string; readonly objects: readonly ObjectRecord[] }
  | { readonly kind: "add"; readonly key: string; readonly group: ViewGroup }

type CanCreate = (group: ViewGroup) => boolean

const buildRows = (
  groups: readonly ViewGroup[],
  collapsed: readonly string[],
  canCreate: CanCreate,
  bodyOf: (group: ViewGroup) => readonly DatabaseRow[],
): DatabaseRow[] =>
  groups.flatMap(group => {
    const heading: DatabaseRow[] = group.label
      ? [{ kind: "group", key: `g:${group.key}`, group }]
      : []
    // A group without a label has no heading to unfold it with, so it stays open even if its key
    // is among the collapsed ones.
    if (group.label && collapsed.includes(group.key)) return heading
    const add: DatabaseRow[] = canCreate(group)
      ? [{ kind: "add", key: `add:${group.key}`, group }]
      : []
    return [...heading, ...bodyOf(group), ...add]
  })

/** All rows of a view. An object that is in two groups has two rows. */
export const databaseRows = (
  groups: readonly ViewGroup[],
  collapsed: readonly string[],
  canCreate: CanCreate,
): DatabaseRow[] =>
  buildRows(groups, collapsed, canCreate, ({ key, objects }) =>
    objects.map(object => ({ kind: "object", key: `${key}:${object.id}`, object })),
  )

/**
 * Cuts each group into rows of `perRow` cards, the last of which may be shorter. A row's key holds
 * the index of its first card, so it changes with the number of columns. `perRow` divides and must
 * be at least 1.
 */
export const galleryRows = (
  groups: readonly ViewGroup[],
  collapsed: readonly string[],
  perRow: number,
  canCreate: CanCreate,
): DatabaseRow[] =>
  buildRows(groups, collapsed, canCreate, ({ key, objects }) =>
    Array.from({ length: Math.ceil(objects.length / perRow) }, (_, index) => ({
      kind: "cards" as const,
      key: `${key}:${index * perRow}`,
      objects: objects.slice(index * perRow, (index + 1) * perRow),
    })),
  )

/**
 * A row of n cards has n - 1 gaps, so one gap is added to the width to count card and gap as a
 * unit. With cards of 232 and gaps of 12, a width of 720 holds exactly three, and 719 only two.
 */
export const galleryColumnCount = (width: number, cardWidth: number, gap: number): number =>
  Math.max(1, Math.floor((width + gap) / (cardWidth + gap)))
