/** Whether a note for the same day or period exists already, here or on another device. */

import { objectFromRow } from "#exchange/rowMappers.ts"
import { datedKeys } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, upsertObject } from "#model/store/outlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { normalizeTitle } from "#model/titles/titleKeys.ts"
import { dataStore } from "../store/dataStore.ts"
import { initialTemplate, isUntouchedPlaceholder, seedInitialBody } from "./seedBody.ts"

let spaceId = ""
let loading: Promise<string> | null = null

/**
 * Empty until this page has synced once. Before that no ids may be computed that devices are to
 * share.
 */
export const syncedSpaceId = (): string => spaceId

export const loadSpaceId = (): Promise<string> => {
  loading ??= dataStore.metaReady().then(
    answer => {
      spaceId = answer.spaceId
      return spaceId
    },
    error => {
      loading = null
      throw error
    },
  )
  return loading
}

export const isDatedNote = ({ objectClassId }: ObjectRecord): boolean =>
  datedKeys.has(objectClassId)

/** Looks among all objects of the database, and loads the one that it finds into the store. */
export const findDatedInDatabase = async (
  classId: string,
  key: "date" | "period",
  value: string,
  exceptId?: string,
): Promise<string | undefined> => {
  const { objects: rows } = await dataStore.findDated({ classId, key, value })
  const { objects, redirects } = outlineStore.getState()
  const found = rows
    .map(objectFromRow)
    .filter(object => object.id !== exceptId && !redirects.has(object.id))
  const title = normalizeTitle(value)
  const match =
    found.find(object => object.objectClassId === classId && object.properties[key] === value) ??
    found.find(object => !isTag(object) && normalizeTitle(object.title) === title)
  if (match && !objects.has(match.id)) upsertObject(match)
  return match?.id
}

/**
 * Gives a new daily or period note its first body. If the database has another note of the same day
 * or period and the new note is still empty, it leads to the other one instead.
 */
export const checkDatedDuplicate = async (record: ObjectRecord): Promise<void> => {
  const { id, objectClassId } = record
  const key = datedKeys.get(objectClassId)
  const value = key && record.properties[key]
  if (typeof value !== "string") return
  await loadSpaceId()
  const otherId = await findDatedInDatabase(objectClassId, key!, value, id)
  if (!outlineStore.getState().objects.has(id)) return
  if (otherId === undefined) {
    await seedInitialBody(id, await initialTemplate(record))
    return
  }
  const { rows } = await dataStore.readBlocks({ objectId: id })
  // Checked after the read, since the user may have begun to write meanwhile.
  const isEmpty = !outlineStore.getState().trees.has(id) || isUntouchedPlaceholder(id) !== null
  if (rows.length || !isEmpty) return
  outlineStore.setState(({ redirects }) => ({ redirects: redirects.set(id, otherId) }))
}
