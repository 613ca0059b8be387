/** Whether a note for the same day or period exists already, here or on another device. */

import { objectFromRow } from "#exchange/rowMappers.ts"
import { type Block, objectParts, treeKey } from "#model/blocks/block.ts"
import { sameSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf, saysSomething } from "#model/blocks/treeReading.ts"
import { datedKeys } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { moveToOtherTree } from "#model/ops/outlineMoves.ts"
import { dropHistory, outlineStore, upsertObject } from "#model/store/outlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { normalizeTitle } from "#model/titles/titleKeys.ts"
import { dataStore } from "../store/dataStore.ts"
import { liveObjectsOf } from "./findObjects.ts"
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

/**
 * Called for the note of a day or period that has come back from the trash. It takes in what was written in
 * the note that had taken its place. The server does so too, but only once it is reached, and until then the
 * user would miss one of both texts.
 */
export const takeInReplacement = ({
  id: noteId,
  objectClassId,
  properties,
  createdAt,
}: ObjectRecord): void => {
  const key = datedKeys.get(objectClassId)
  if (!key) return
  const { redirects, trees } = outlineStore.getState()
  const replacement = liveObjectsOf(objectClassId).find(
    other =>
      other.createdAt > createdAt &&
      other.properties[key] === properties[key] &&
      !redirects.has(other.id),
  )
  if (!replacement || !trees.has(replacement.id)) return
  const joined = new Map(trees)
  for (const part of objectParts) {
    const [from, to] = [treeKey(replacement.id, part), treeKey(noteId, part)]
    const [added, present] = [trees.get(from), trees.get(to)]
    const known = [...(present?.blocks.values() ?? [])]
    // Both may have begun with the same template.
    const isNew = (block: Block) =>
      saysSomething(block) && !known.some(line => sameSpecs([line], [block]))
    if (!added || ![...added.blocks.values()].some(isNew)) continue
    const top = childrenOf(added, null)
    const move = present && moveToOtherTree(added, present, top, Date.now(), null)
    if (!move) return
    joined.set(from, move.source.tree).set(to, move.target.tree)
  }
  outlineStore.setState({ trees: joined, redirects: redirects.set(replacement.id, noteId) })
  dropHistory([replacement.id])
}
