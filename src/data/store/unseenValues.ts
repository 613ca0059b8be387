/** As `unseenChanges.ts`, for the title and the properties of an object. */
import type { LockContext } from "@powersync/common"
import type { ObjectRow } from "#exchange/rowMappers.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type EditBase, type OvertakenEdit, queueEdit } from "./editBases.ts"

export type StoredObject = Pick<
  ObjectRow,
  "title" | "object_class_id" | "properties" | "deleted_at"
>

export interface ObjectEdit {
  /** The edited object, with the newer values wherever it wasn't edited. */
  readonly row: ObjectRow
  /** What the edit was made from, where it writes over something that it hadn't seen. */
  readonly bases: readonly EditBase[]
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

type Properties = Readonly<Record<string, unknown>>

export const propertiesOf = ({ properties }: Pick<ObjectRow, "properties">): Properties =>
  JSON.parse(properties)

/** Whether both sides changed the value, each in its own way. */
export const isContested = (was: unknown, is: unknown, now: unknown): boolean =>
  !sameValue(was, is) && !sameValue(was, now) && !sameValue(is, now)

export const keepUnseenValues = (
  edited: ObjectRow,
  seen: ObjectRow,
  stored: StoredObject,
): ObjectEdit => {
  const editedOr = <T>(was: T, is: T, now: T): T => (was === is ? now : is)
  const [was, is, now] = [propertiesOf(seen), propertiesOf(edited), propertiesOf(stored)]
  const changed = Object.keys({ ...was, ...is }).filter(key => !sameValue(was[key], is[key]))
  const contested = changed.filter(key => isContested(was[key], is[key], now[key]))
  const pick = (from: Properties, keys: readonly string[]) =>
    Object.fromEntries(keys.map(key => [key, from[key]]))

  const before = {
    ...(isContested(seen.title, edited.title, stored.title) && { title: seen.title }),
    ...(isContested(seen.object_class_id, edited.object_class_id, stored.object_class_id) && {
      class_id: seen.object_class_id,
    }),
    ...(contested.length > 0 && {
      properties: JSON.stringify({ ...now, ...pick(was, contested) }),
    }),
    // An edit of a note that someone has put in the trash meanwhile brings it back.
    ...(seen.deleted_at === null && stored.deleted_at !== null && { deleted_at: null }),
  }
  return {
    row: {
      ...edited,
      title: editedOr(seen.title, edited.title, stored.title),
      object_class_id: editedOr(
        seen.object_class_id,
        edited.object_class_id,
        stored.object_class_id,
      ),
      properties: JSON.stringify({ ...now, ...pick(is, changed) }),
      deleted_at: editedOr(seen.deleted_at, edited.deleted_at, stored.deleted_at),
    },
    bases:
      Object.keys(before).length > 0 ? [{ table: "objects", id: edited.id, seen: before }] : [],
  }
}

/** The object has left the device. What was edited in it goes where the object went. */
export const uploadForGone = async (tx: LockContext, edited: ObjectRow, seen: ObjectRow) => {
  const isChanged = !sameValue(propertiesOf(seen), propertiesOf(edited))
  if (edited.title === seen.title && !isChanged) return
  const valuesOf = ({ title, properties }: ObjectRow) => ({ title, properties })
  const base = { table: "objects", id: edited.id, seen: valuesOf(seen) } as const
  await queueEdit(tx, "PATCH", base, valuesOf(edited))
}
