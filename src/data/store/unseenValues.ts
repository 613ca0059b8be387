/** As `unseenChanges.ts`, for the title and the properties of an object. */
import type { LockContext } from "@powersync/common"
import type { ObjectRow } from "#exchange/rowMappers.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type EditBase, type OvertakenEdit, queueEdit } from "./editBases.ts"

type StoredObject = Pick<
  ObjectRow,
  "title" | "object_class_id" | "properties" | "deleted_at" | "last_updated"
>

export interface ObjectEdit {
  /** The edited object, with the newer values wherever it wasn't edited. */
  readonly row: ObjectRow
  /** What the edit was made from, where it writes over something that it hadn't seen. */
  readonly bases: readonly EditBase[]
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

const textsOf = ({ title, properties }: ObjectRow) => ({ title, properties })

type Properties = Readonly<Record<string, unknown>>

const propertiesOf = ({ properties }: Pick<ObjectRow, "properties">): Properties =>
  JSON.parse(properties)

/** Whether both sides changed the value, each in its own way. */
const isContested = (was: unknown, is: unknown, now: unknown): boolean =>
  !sameValue(was, is) && !sameValue(was, now) && !sameValue(is, now)

/**
 * Joins an edit with what others have written since it was begun. What only one side changed holds; of
 * what both did, the edit, unless it comes late, from a page that was closed before it was written.
 */
export const mergeObjectEdit = (
  edited: ObjectRow,
  seen: ObjectRow,
  stored: StoredObject,
  isLate: boolean,
): ObjectEdit => {
  const joined = <T>(was: T, is: T, now: T): T =>
    sameValue(was, is) || (isLate && isContested(was, is, now)) ? now : is
  const [was, is, now] = [propertiesOf(seen), propertiesOf(edited), propertiesOf(stored)]
  const names = Object.keys({ ...was, ...is })
  const contested = names.filter(name => isContested(was[name], is[name], now[name]))
  const isTitleContested = isContested(seen.title, edited.title, stored.title)
  const properties = names.map(name => [name, joined(was[name], is[name], now[name])])
  const row = {
    ...edited,
    title: joined(seen.title, edited.title, stored.title),
    object_class_id: joined(seen.object_class_id, edited.object_class_id, stored.object_class_id),
    properties: JSON.stringify({ ...now, ...Object.fromEntries(properties) }),
    deleted_at: joined(seen.deleted_at, edited.deleted_at, stored.deleted_at),
  }
  if (isLate) {
    const last_updated = Math.max(edited.last_updated, stored.last_updated)
    const isOvertaken = isTitleContested || contested.length > 0
    return {
      row: { ...row, last_updated },
      bases: [],
      ...(isOvertaken && {
        overtaken: {
          table: "objects",
          id: edited.id,
          seen: textsOf(seen),
          edited: textsOf(edited),
        },
      }),
    }
  }
  const before = {
    ...(isTitleContested && { title: seen.title }),
    ...(isContested(seen.object_class_id, edited.object_class_id, stored.object_class_id) && {
      class_id: seen.object_class_id,
    }),
    ...(contested.length > 0 && {
      properties: JSON.stringify({
        ...now,
        ...Object.fromEntries(contested.map(name => [name, was[name]])),
      }),
    }),
    // An edit of a note that someone has put in the trash meanwhile brings it back.
    ...(seen.deleted_at === null && stored.deleted_at !== null && { deleted_at: null }),
  }
  return {
    row,
    bases:
      Object.keys(before).length > 0 ? [{ table: "objects", id: edited.id, seen: before }] : [],
  }
}

/** The object has left the device. What was edited in it goes where the object went. */
export const uploadForGone = async (tx: LockContext, edited: ObjectRow, seen: ObjectRow) => {
  const isChanged = !sameValue(propertiesOf(seen), propertiesOf(edited))
  if (edited.title === seen.title && !isChanged) return
  const base = { table: "objects", id: edited.id, seen: textsOf(seen) } as const
  await queueEdit(tx, "PATCH", base, textsOf(edited))
}
