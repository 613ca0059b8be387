/** Remembers which rows of a list are selected, even while a filter hides them. */
import { useState } from "react"

type Ids = ReadonlySet<string>

/**
 * What happens to selected rows that leave the list. `count`: they stay selected. `drop`: they are no
 * longer selected. `ignore`: they are selected again when they come back, unless the selection has
 * changed meanwhile. `hold`: they are selected again in any case.
 */
export type HiddenPolicy = "count" | "drop" | "ignore" | "hold"

interface RowSelectionOptions {
  /** The rows that the list has now. */
  readonly ids: readonly string[]
  readonly hidden: HiddenPolicy
}

export interface RowSelection {
  readonly selected: Ids
  readonly set: (ids: Iterable<string>, isOn: boolean) => Ids
  readonly toggle: (id: string) => void
  readonly setAll: (isOn: boolean) => void
  readonly toggleAll: () => void
  readonly clear: () => void
}

const withIds = (selected: Ids, ids: Iterable<string>, isOn: boolean): Ids => {
  const next = new Set(selected)
  for (const id of ids) {
    if (isOn) next.add(id)
    else next.delete(id)
  }
  return next
}

const none: Ids = new Set()

export const useRowSelection = ({ ids, hidden }: RowSelectionOptions): RowSelection => {
  const [stored, setStored] = useState(none)
  const listed = new Set(ids)
  const inList = (selected: Ids): Ids =>
    hidden === "count" || [...selected].every(id => listed.has(id))
      ? selected
      : new Set([...selected].filter(id => listed.has(id)))
  const selected = inList(stored)
  if (hidden === "drop" && selected !== stored) setStored(selected)
  const base = hidden === "drop" || hidden === "ignore" ? selected : stored
  const set = (changed: Iterable<string>, isOn: boolean): Ids => {
    const next = withIds(base, changed, isOn)
    setStored(next)
    return inList(next)
  }
  const setAll = (isOn: boolean) => setStored(isOn ? new Set(ids) : none)
  return {
    selected,
    set,
    setAll,
    toggle: id => void set([id], !base.has(id)),
    toggleAll: () => setAll(!(ids.length > 0 && ids.every(id => selected.has(id)))),
    clear: () => setStored(none),
  }
}

/** The objects of all rows from the last selected row to the row with the key. */
export const rangePick = (
  keys: readonly string[],
  idOf: (key: string) => string | undefined,
  anchorKey: string | null,
  key: string,
): string[] => {
  const ends = [keys.indexOf(anchorKey ?? ""), keys.indexOf(key)].sort((a, b) => a - b)
  const [from = -1, to = -1] = ends
  const picked = from < 0 ? [key] : keys.slice(from, to + 1)
  return [...new Set(picked.flatMap(each => idOf(each) ?? []))]
}

/** The state of a checkbox that stands for several rows. */
export const triState = (selected: Ids, ids: readonly string[]): boolean | "indeterminate" => {
  const count = ids.filter(id => selected.has(id)).length
  if (!count) return false
  return count === ids.length || "indeterminate"
}

interface BatchSize {
  readonly count: number
  /** Whether the objects were selected by a checkbox for many rows. */
  readonly bySelectAll: boolean
  readonly hasDatabase?: boolean
}

const unaskedCount = 20

/** Whether a change of this many objects must be confirmed. */
export const needsBatchConfirm = ({ count, bySelectAll, hasDatabase }: BatchSize): boolean =>
  bySelectAll || hasDatabase === true || count > unaskedCount
