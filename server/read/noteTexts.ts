import { contentSearchText, linkLabel, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import type { Account } from "../accounts/accounts.ts"
import { createBreaks } from "../fairness/createBreaks.ts"
import { createTurns } from "../fairness/turns.ts"
import { bodyBucket } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import { liveNotesOf, titlesOf } from "./liveNotes.ts"
import { readContent } from "./readContent.ts"

/** A block that reads as something: its text in lower case, on one line. */
export interface BlockText {
  readonly id: string
  /** Without the titles of what it links to. */
  readonly text: string
  /** As people read it, for a block that shows such titles. They may change at any time. */
  readonly textWithTitles?: (titleOf: TitleOf) => string
}

/** Every search asks for the text, but few titles change in between. */
const textWithTitles = (content: InlineContent): BlockText["textWithTitles"] => {
  const ids = content.flatMap(node =>
    node.type === "wikiLink" && !linkLabel(node.attrs) ? [node.attrs.id] : [],
  )
  if (ids.length === 0) return undefined
  let titles: readonly (string | undefined)[] | undefined
  let text = ""
  return titleOf => {
    if (!titles || ids.some((id, at) => titleOf(id) !== titles![at])) {
      titles = ids.map(titleOf)
      text = contentSearchText(content, titleOf).toLowerCase()
    }
    return text
  }
}

/**
 * The texts of notes, held in memory. Looking through a hundred thousand blocks this way takes some
 * milliseconds whatever is looked for. A full-text index takes ten times as long for what stands in
 * most of them, and makes every write dearer.
 */
const cacheOf = perStore(store => {
  const blocks = store.db.prepare<[string], { id: string; content: string | null }>(
    `SELECT id, content FROM blocks WHERE object_id = ? AND deleted_at IS NULL
     ORDER BY updated_at DESC, sort_key`,
  )
  const texts = new Map<string, readonly BlockText[]>()
  const bodies = bodyBucket("")
  store.onCommit(buckets => {
    for (const bucket of buckets) {
      if (bucket.startsWith(bodies)) texts.delete(bucket.slice(bodies.length))
    }
  })
  const read = (objectId: string): readonly BlockText[] =>
    blocks.all(objectId).flatMap(({ id, content }) => {
      const nodes = readContent(content)
      const text = contentSearchText(nodes).toLowerCase()
      const withTitles = textWithTitles(nodes)
      if (withTitles) return [{ id, text, textWithTitles: withTitles }]
      return text ? [{ id, text }] : []
    })
  return { texts, read }
})

/** Of one object, the block that was changed last first. */
export const textsOf = (store: Store, objectId: string): readonly BlockText[] => {
  const { texts, read } = cacheOf(store)
  const known = texts.get(objectId)
  if (known) return known
  const found = read(objectId)
  texts.set(objectId, found)
  return found
}

/** To be awaited before a look through many notes, so that nobody waits while they are read. */
export const readTexts = async (
  store: Store,
  notes: readonly { readonly id: string }[],
  titleOf: TitleOf,
): Promise<void> => {
  const { texts } = cacheOf(store)
  const takeBreak = createBreaks()
  for (const { id } of notes) {
    if (texts.has(id)) continue
    await takeBreak()
    if (!store.db.open) return
    for (const { textWithTitles } of textsOf(store, id)) textWithTitles?.(titleOf)
  }
}

/** Devices that are open come at least once an hour, for a new token. */
const unusedMs = 2 * 3_600_000

const usersOf = perStore(store => {
  const lastUses = new Map<string, NodeJS.Timeout>()
  const turns = createTurns()
  const objects = store.db
    .prepare<[string], string>(
      "SELECT id FROM objects WHERE space_id IN (SELECT id FROM spaces WHERE created_by = ?)",
    )
    .pluck()
  const forget = (accountId: string) => {
    lastUses.delete(accountId)
    if (!store.db.open) return
    for (const id of objects.all(accountId)) cacheOf(store).texts.delete(id)
  }
  return { lastUses, turns, forget }
})

/** Reads the texts of an account that is in use before it searches, and drops them after its last use. */
export const keepTextsFor = (store: Store, account: Account): void => {
  const { lastUses, turns, forget } = usersOf(store)
  const lastUse = lastUses.get(account.id)
  if (lastUse) {
    lastUse.refresh()
    return
  }
  lastUses.set(account.id, setTimeout(forget, unusedMs, account.id).unref())
  // One after another: after a restart all devices come at once.
  turns
    .take("reading", async () => {
      if (!store.db.open) return
      const notes = liveNotesOf({ store, account })
      await readTexts(store, notes, titlesOf(notes))
    })
    // A search meets the fault again and answers it. Unheard, it would end the server.
    .catch(error => console.error("texts", account.id, error))
}
