import { linksAsIn, mapStoredLinks } from "#exchange/storedLinks.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { Values } from "../upload/checkRowOp.ts"
import type { RowDraft } from "../upload/rowDraft.ts"
import { isObjectThere, isRowThere, type Upload } from "../upload/uploadSession.ts"
import { linksOf } from "./blockRefs.ts"
import { objectsNaming } from "./namingObjects.ts"

/**
 * Makes links follow a note that was merged into another one. The device that merges changes both notes
 * and the properties that it has. The server changes the rest, and keeps for each changed row a trace by
 * which the links are changed back if the merge is undone.
 */

type Rows = Pick<RowDraft, "read"> & Partial<Pick<RowDraft, "ownId">>

/** The object that a missing one was merged into, or that has another id since somebody took its own. Else null. */
const nextObject = (rows: Rows, id: string): string | null => {
  const ownId = rows.ownId?.("objects", id) ?? id
  if (ownId !== id) return rows.read("objects", ownId) ? ownId : null
  const redirect = rows.read("object_redirects", id)
  if (!isRowThere(redirect) || isObjectThere(rows.read("objects", id))) return null
  const target = rows.read("objects", String(redirect.target_id))
  return target && target.space_id === redirect.space_id ? target.id : null
}

/** The most merges that are followed in a row. Nobody makes so many, and a cycle would never end. */
const mostMerges = 1000

/** The object in which a merged one is now, after all further merges. Null if it wasn't merged. */
export const redirectTarget = (rows: Rows, objectId: string): string | null => {
  const seen = new Set([objectId])
  let target: string | null = null
  for (let next = nextObject(rows, objectId); next !== null; next = nextObject(rows, next)) {
    if (seen.has(next) || seen.size > mostMerges) return null
    seen.add(next)
    target = next
  }
  return target
}

const statements = perStore(({ db }) => ({
  // Only the lines of the space: others can link to the note, too. In pieces, since it can have a million links.
  linkingBlocks: db.prepare<[string, SqlValue, number], { place: number; id: string }>(
    `SELECT rowid AS place, block_id AS id FROM refs
     WHERE target_id = ? AND target_type = 'object' AND space_id = ? AND rowid > ?
     ORDER BY rowid LIMIT 1000`,
  ),
  keepTrace: db.prepare<[string, string, string]>(
    "INSERT OR REPLACE INTO redirected_links (redirect_id, row_id, trace) VALUES (?, ?, ?)",
  ),
  traces: db.prepare<[string], { row_id: string; trace: string }>(
    "SELECT row_id, trace FROM redirected_links WHERE redirect_id = ?",
  ),
  dropTraces: db.prepare<[string]>("DELETE FROM redirected_links WHERE redirect_id = ?"),
}))

const jsonOf = (value: Row[string] | undefined): unknown =>
  typeof value === "string" ? JSON.parse(value) : null

/**
 * The block with its links changed. `change` gets them in reading order: first those of the content, then
 * those of the props.
 */
const mapBlockLinks = (block: Row, change: (id: string) => string): Row => {
  const content = mapStoredLinks(block.content ?? null, change)
  return { ...block, content, props: mapStoredLinks(block.props ?? null, change) }
}

/** The text that a device knew of a block, with links to merged notes as the block has them now. */
export const followInKnown = (rows: Rows, known: Values, block: Row): Values => ({
  ...known,
  ...Object.fromEntries(
    (["content", "props"] as const)
      .filter(column => column in known)
      .map(column => [
        column,
        linksAsIn(block[column], known[column]!, id => nextObject(rows, id)),
      ]),
  ),
})

/** Follows all merges at once, so that a long text is parsed and written only once. */
function* followInBlock(upload: Upload, id: string): Steps<void> {
  const { rows, store } = upload
  const block = rows.read("blocks", id)
  if (!isRowThere(block)) return
  const targets = new Set(linksOf(block.content).objects)
  let followed = 0
  /** The ids of the linked objects, in reading order. */
  const links: string[] = []
  for (const from of targets) {
    yield
    const to = nextObject(rows, from)
    if (to === null || followed === mostMerges) continue
    if (followed++ === 0) {
      mapBlockLinks(block, link => {
        links.push(link)
        return link
      })
    }
    // The trace has a digit for each link to the target: 1 if this merge changed it, 0 if not.
    let trace = ""
    links.forEach((link, at) => {
      if (link === from) {
        trace += "1"
        links[at] = to
      } else if (link === to) trace += "0"
    })
    statements(store).keepTrace.run(from, id, trace)
    // The target can be merged, too, and is then followed next.
    targets.add(to)
  }
  if (followed === 0) return
  yield
  let at = 0
  rows.write(
    "blocks",
    mapBlockLinks(block, () => links[at++]!),
    "server",
  )
}

const takeBackInBlock = (upload: Upload, block: Row, from: string, to: string, trace: string) => {
  let at = 0
  const back = mapBlockLinks(block, link => (link === to && trace[at++] === "1" ? from : link))
  upload.rows.write("blocks", back, "server")
}

const replaceId = (value: unknown, from: string, to: string): unknown => {
  if (value === from) return to
  if (Array.isArray(value)) {
    const items = value.map(item => replaceId(item, from, to))
    return items.filter((item, index) => item !== to || items.indexOf(to) === index)
  }
  if (typeof value !== "object" || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, replaceId(member, from, to)]),
  )
}

/** The old and the new value of each changed property. */
type PropertyTrace = Record<string, [before: unknown, after: unknown]>

const followInObject = (upload: Upload, id: string, from: string): void => {
  const { rows, store } = upload
  const object = rows.read("objects", id)
  const to = nextObject(rows, from)
  if (!isObjectThere(object) || to === null) return
  const properties = { ...(jsonOf(object.properties) as Record<string, unknown>) }
  const trace: PropertyTrace = {}
  for (const [key, value] of Object.entries(properties)) {
    const replaced = replaceId(value, from, to)
    if (sameValue(value, replaced)) continue
    properties[key] = replaced
    trace[key] = [value, replaced]
  }
  if (Object.keys(trace).length === 0) return
  statements(store).keepTrace.run(from, id, JSON.stringify(trace))
  rows.write("objects", { ...object, properties: JSON.stringify(properties) }, "server")
}

const takeBackInObject = (upload: Upload, object: Row, traceText: string): void => {
  const properties = { ...(jsonOf(object.properties) as Record<string, unknown>) }
  const trace: PropertyTrace = JSON.parse(traceText)
  for (const [key, [before, after]] of Object.entries(trace)) {
    if (sameValue(properties[key], after)) properties[key] = before
  }
  upload.rows.write("objects", { ...object, properties: JSON.stringify(properties) }, "server")
}

function* takeBack(upload: Upload, redirect: Row): Steps<void> {
  const { rows, store } = upload
  const target = String(redirect.target_id)
  const present = redirectTarget(rows, target) ?? target
  for (const { row_id: id, trace } of statements(store).traces.all(redirect.id)) {
    yield
    const block = rows.read("blocks", id)
    const object = block ? undefined : rows.read("objects", id)
    const stored = rows.readStored(block ? "blocks" : "objects", id)
    // The device that undid the merge has changed some rows back. A block may also just have moved.
    if (isRowThere(block) && block.content === stored?.content && block.props === stored?.props) {
      takeBackInBlock(upload, block, redirect.id, present, trace)
    } else if (isObjectThere(object) && object === stored) {
      takeBackInObject(upload, object, trace)
    }
  }
}

/** Must be called once a merge is undone, and not before: if the server ends, the links are changed back later. */
export const forgetMerge = (store: Store, redirectId: string): void => {
  statements(store).dropTraces.run(redirectId)
}

const idPattern = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/g

/** The rows that link to a merged note. */
export interface StaleLinks {
  readonly redirectId: string
  readonly blockIds: readonly string[]
  readonly objectIds: readonly string[]
}

function* linkingBlocks(store: Store, { id, space_id = null }: Row): Steps<string[]> {
  const found: string[] = []
  const linksAfter = (place: number) => statements(store).linkingBlocks.all(id, space_id, place)
  for (let links = linksAfter(0); links.length > 0; links = linksAfter(links.at(-1)!.place)) {
    yield
    for (const link of links) found.push(link.id)
  }
  return found
}

/**
 * Finds the links to notes that the upload has merged. This searches all notes, so it comes before the
 * part that must be written in one go.
 */
export function* findStaleLinks({ rows, store }: Upload): Steps<readonly StaleLinks[]> {
  const found: StaleLinks[] = []
  for (const { after } of rows.changes("object_redirects")) {
    yield
    if (!isRowThere(after) || nextObject(rows, after.id) === null) continue
    found.push({
      redirectId: after.id,
      blockIds: yield* linkingBlocks(store, after),
      objectIds: yield* objectsNaming(store, String(after.space_id), after.id),
    })
  }
  return found
}

/** Changes links after an upload: to notes that were merged, and back if a merge was undone. */
export function* settleLinks(upload: Upload, stale: readonly StaleLinks[]): Steps<void> {
  const { rows } = upload
  yield
  const redirects = rows.changes("object_redirects")
  for (const { before, after } of redirects) {
    if (isRowThere(before) && !isRowThere(after)) yield* takeBack(upload, before)
  }

  for (const { before, after } of rows.changes("blocks")) {
    yield
    if (isRowThere(after) && before?.content !== after.content) {
      yield* followInBlock(upload, after.id)
    }
  }
  yield
  for (const { before, after } of rows.changes("objects")) {
    yield
    if (!isObjectThere(after) || before?.properties === after.properties) continue
    for (const id of new Set(String(after.properties).match(idPattern))) {
      yield
      if (nextObject(rows, id) !== null) followInObject(upload, after.id, id)
    }
  }

  for (const { redirectId, blockIds, objectIds } of stale) {
    for (const id of blockIds) {
      yield
      yield* followInBlock(upload, id)
    }
    for (const id of objectIds) {
      yield
      followInObject(upload, id, redirectId)
    }
  }
}
