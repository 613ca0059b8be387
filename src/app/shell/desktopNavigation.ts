/** Opens what the desktop application asks for, by its links, its tray or its quick note. */
import { flushSync } from "react-dom"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { requestMainVisit } from "#core/navigation/notes/recentVisits.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { loadedObject } from "#data/objects/findObjects.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { drawRow } from "#outline/pane/drawnRows.ts"
import { rowElement } from "#outline/selection/rowElements.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { uuidPattern } from "#shared/lib/uuidPattern.ts"

/**
 * Both "today" and "capture" lead to today's note, and "capture" also puts the caret on an empty
 * line there. A blockId of null means the note as a whole.
 */
type DesktopNavigateRequest =
  | { readonly kind: "today" | "capture" }
  | { readonly kind: "open"; readonly id: string; readonly blockId: string | null }

/**
 * The anchors demand that the whole value is an id, not merely that it contains one.
 */
const idAlone = new RegExp(`^${uuidPattern}$`)

/**
 * Lower case makes an id written in capitals match the same id in the store.
 */
const readId = (value: unknown): string | null =>
  typeof value === "string" && idAlone.test(value) ? value.toLowerCase() : null

/** Null if the value isn't a valid request. */
const readRequest = (value: unknown): DesktopNavigateRequest | null => {
  if (!isRecord(value)) return null
  const { kind, blockId } = value
  if (kind === "today" || kind === "capture") return { kind }
  const id = kind === "open" ? readId(value.id) : null
  const block = readId(blockId)
  // A blockId may be left out, but one that is present and malformed, null included, makes the
  // whole request invalid.
  if (!id || (blockId !== undefined && !block)) return null
  return { kind: "open", id, blockId: block }
}

/**
 * The id of an empty line at the end of the note, which is added if needed; null if that isn't
 * possible.
 */
const emptyLineIn = (objectId: string): string | null => {
  const tree = outlineStore.getState().trees.get(objectId)
  const last = tree && childrenOf(tree, null).at(-1)
  if (!last) return null
  // An empty last line is used again, so repeated captures don't pile up empty lines.
  const free = lastEmptyTailBlock(tree, null)
  if (free) return free
  // The id is made here because the caller needs it to place the caret in the new line.
  const id = crypto.randomUUID()
  const op = { type: "insertAfter", afterId: last, blocks: [{ id, content: [] }] } as const
  return dispatch(op, undefined, { objectId }).changed ? id : null
}

const writeAtEnd = async (objectId: string): Promise<boolean> => {
  const id = emptyLineIn(objectId)
  // The line is saved before editing starts; if that fails, no caret is set and the request counts
  // as failed.
  if (!id || !(await saveNow()).saved) return false
  setEditing({ id, caret: "end", pane: "main" })
  requestAnimationFrame(() => {
    // Draws the row at once, so that its element exists when the next line looks for it.
    flushSync(() => drawRow("main", id))
    rowElement("main", id)?.scrollIntoView({ block: "center" })
  })
  return true
}

const follow = async (request: DesktopNavigateRequest): Promise<boolean> => {
  const id = request.kind === "open" ? request.id : await ensureDailyNote()
  const object = loadedObject(id)
  // Checked before navigating, so a missing or trashed note leaves the current page as it is.
  if (!object || !isLive(object)) return false
  requestMainVisit(id)
  const href = objectPath(id, request.kind === "open" ? request.blockId : null)
  await getRouter().navigate({ href })
  // The body has to be loaded before writeAtEnd, which finds no last line without the tree.
  await loadBody(id)
  return request.kind === "capture" ? writeAtEnd(id) : true
}

/** False if the request is invalid or can't be fulfilled. */
export const handleDesktopNavigate = async (value: unknown): Promise<boolean> => {
  const request = readRequest(value)
  if (!request) return false
  try {
    // The await keeps a rejection inside this try; without it the catch below would be passed by.
    return await follow(request)
  } catch (error) {
    console.error("[shell] navigate", error)
    return false
  }
}
