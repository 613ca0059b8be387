import { linkLabel, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { blockSearchText, hasMediaName, namedMediaKinds } from "#model/links/mediaFiles.ts"
import { searchKey, withoutAccents } from "#model/titles/titleKeys.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { Account } from "../accounts/accounts.ts"
import { createBreaks, createTurns } from "../fairness/fairShares.ts"
import { bodyBucket, type SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { liveNotesOf, type Reader, titlesOf } from "./liveNotes.ts"

/** What a block's stored content says, whatever state it is in. */
export const readContent = (content: SqlValue | undefined): InlineContent =>
  typeof content === "string" ? readStoredContent(content) : []

/** Only of blocks that show some of it as text: the settings of a table hold all that is in it. */
export const mediaProps = (kind: SqlValue | undefined, props: SqlValue | undefined): unknown =>
  hasMediaName(kind) ? parseJsonText(textOf(props)) : null

/** A block that reads as something: its text as it is searched, on one line. */
export interface BlockText {
  readonly id: string
  /** Without the titles of what it links to. */
  readonly text: string
  /** The text without accents, if it has any. */
  readonly plain?: string
  /** As people read it, for a block that shows such titles. They may change at any time. */
  readonly textWithTitles?: (titleOf: TitleOf) => string
}

/** Every search asks for the text, but few titles change in between. */
const textWithTitles = (
  content: InlineContent,
  read: (titleOf: TitleOf) => string,
): BlockText["textWithTitles"] => {
  const ids = content.flatMap(node =>
    node.type === "wikiLink" && !linkLabel(node.attrs) ? [node.attrs.id] : [],
  )
  if (ids.length === 0) return undefined
  let titles: readonly (string | undefined)[] | undefined
  let text = ""
  return titleOf => {
    if (!titles || ids.some((id, at) => titleOf(id) !== titles![at])) {
      titles = ids.map(titleOf)
      text = searchKey(read(titleOf))
    }
    return text
  }
}

interface StoredText {
  readonly id: string
  readonly content: string | null
  readonly kind: string | null
  readonly props: string | null
}

const toText = ({ id, content, kind, props }: StoredText): BlockText[] => {
  const nodes = readContent(content)
  const settings = mediaProps(kind, props)
  const read = (titleOf?: TitleOf) => blockSearchText(nodes, kind, settings, titleOf)
  const text = searchKey(read())
  const withTitles = textWithTitles(nodes, read)
  if (withTitles) return [{ id, text, textWithTitles: withTitles }]
  if (!text) return []
  const plain = withoutAccents(text)
  return [plain === text ? { id, text } : { id, text, plain }]
}

/**
 * In characters, of one or two bytes. Ten years of notes have some millions; whoever has more waits for
 * the disk, and nobody else does. Longer notes than `ofNote` are read again each time, in pieces.
 */
const limits = { ofAccount: 40_000_000, ofAll: 120_000_000, ofNote: 1_000_000, ofPiece: 200_000 }

/** What a text takes beside its characters, and once more for the titles in it. */
const sizeOf = ({ text, plain = "", textWithTitles: withTitles }: BlockText): number =>
  (withTitles ? 4 : 1) * text.length + plain.length + 100

/** What is kept of one account. */
interface Holding {
  readonly objectIds: Set<string>
  size: number
}

interface Kept {
  readonly texts: readonly BlockText[]
  readonly size: number
  readonly holding: Holding
}

/**
 * The texts of notes, held in memory. Looking through a hundred thousand blocks this way takes some
 * milliseconds whatever is looked for. A full-text index takes ten times as long for what stands in
 * most of them, and makes every write dearer.
 */
const cacheOf = perStore(store => {
  const kept = new Map<string, Kept>()
  /** By account, the one that was in use last at the end. */
  const holdings = new Map<string, Holding>()
  let total = 0

  const drop = (objectId: string): void => {
    const { size = 0, holding } = kept.get(objectId) ?? {}
    if (!holding) return
    kept.delete(objectId)
    holding.objectIds.delete(objectId)
    holding.size -= size
    total -= size
  }
  const forget = (accountId: string): void => {
    for (const id of holdings.get(accountId)?.objectIds ?? []) drop(id)
    holdings.delete(accountId)
  }
  const holdingOf = (accountId: string): Holding => {
    let holding = holdings.get(accountId)
    if (!holding) holdings.set(accountId, (holding = { objectIds: new Set(), size: 0 }))
    return holding
  }
  const bodies = bodyBucket("")
  store.onCommit(buckets => {
    for (const bucket of buckets) {
      if (bucket.startsWith(bodies)) drop(bucket.slice(bodies.length))
    }
  })

  return {
    forget,
    get: (objectId: string) => kept.get(objectId)?.texts,
    noteUse: (accountId: string): void => {
      const holding = holdingOf(accountId)
      holdings.delete(accountId)
      holdings.set(accountId, holding)
    },
    /** Unless the account has as much as it may. */
    keep: (accountId: string, objectId: string, texts: readonly BlockText[]): void => {
      const holding = holdingOf(accountId)
      const size = texts.reduce((sum, text) => sum + sizeOf(text), 100)
      if (holding.size + size > limits.ofAccount) return
      drop(objectId)
      kept.set(objectId, { texts, size, holding })
      holding.objectIds.add(objectId)
      holding.size += size
      total += size
      for (const id of holdings.keys()) {
        if (total <= limits.ofAll || id === accountId) break
        forget(id)
      }
    },
  }
})

const statements = perStore(({ db }) => {
  const ofNote = "FROM blocks WHERE object_id = ? AND deleted_at IS NULL"
  // The settings of a table hold all its cells once more, and stay on the disk.
  const kinds = namedMediaKinds.map(kind => `'${kind}'`).join()
  const columns = `id, content, kind, iif(kind IN (${kinds}), props, NULL) AS props`
  return {
    // A note that is long anyway needn't be measured to its end.
    size: db
      .prepare<[string], number>(
        `SELECT total(size) FROM (
           SELECT 100 + coalesce(octet_length(content), 0) AS size ${ofNote} LIMIT ${limits.ofNote / 100}
         )`,
      )
      .pluck(),
    all: db.prepare<[string], StoredText>(
      `SELECT ${columns} ${ofNote} ORDER BY updated_at DESC, sort_key`,
    ),
    idsBefore: db.prepare<[string, number], { id: string; place: number }>(
      `SELECT id, rowid AS place ${ofNote} AND rowid < ? ORDER BY rowid DESC LIMIT 1000`,
    ),
    one: db.prepare<[string], StoredText>(`SELECT ${columns} FROM blocks WHERE id = ?`),
  }
})

/**
 * Of one object, the block that was changed last first. Hardly any note is so long that its texts come in
 * pieces, between which others can have their answers: these begin with the block that was made last.
 */
export function* textsOf(
  { store, account }: Reader,
  objectId: string,
): Generator<readonly BlockText[]> {
  const cache = cacheOf(store)
  const known = cache.get(objectId)
  if (known) {
    yield known
    return
  }
  const sql = statements(store)
  if (sql.size.get(objectId)! < limits.ofNote) {
    const texts = sql.all.all(objectId).flatMap(toText)
    cache.keep(account.id, objectId, texts)
    yield texts
    return
  }
  let piece: BlockText[] = []
  let size = 0
  let ids = sql.idsBefore.all(objectId, Number.MAX_SAFE_INTEGER)
  while (ids.length > 0) {
    for (const { id } of ids) {
      const block = sql.one.get(id)
      for (const text of block ? toText(block) : []) {
        piece.push(text)
        size += sizeOf(text)
      }
      if (size < limits.ofPiece) continue
      yield piece
      piece = []
      size = 0
    }
    ids = sql.idsBefore.all(objectId, ids.at(-1)!.place)
  }
  yield piece
}

/** Devices that are open come at least once an hour, for a new token. */
const unusedMs = 2 * 3_600_000

const usersOf = perStore(store => {
  const lastUses = new Map<string, NodeJS.Timeout>()
  const turns = createTurns()
  const forget = (accountId: string) => {
    lastUses.delete(accountId)
    cacheOf(store).forget(accountId)
  }
  return { lastUses, turns, forget }
})

/** As much as is kept of the account. */
const readAhead = async (reader: Reader): Promise<void> => {
  const { store } = reader
  const takeBreak = createBreaks()
  const notes = await liveNotesOf(reader)
  const titleOf = await titlesOf(notes)
  for (const { id } of notes) {
    await takeBreak()
    if (!store.db.open) return
    const [texts = []] = textsOf(reader, id)
    for (const { textWithTitles: read } of texts) read?.(titleOf)
    if (!cacheOf(store).get(id)) return
  }
}

/** Reads the texts of an account that is in use before it searches, and drops them after its last use. */
export const keepTextsFor = (store: Store, account: Account): void => {
  const { lastUses, turns, forget } = usersOf(store)
  cacheOf(store).noteUse(account.id)
  const lastUse = lastUses.get(account.id)
  if (lastUse) {
    lastUse.refresh()
    return
  }
  lastUses.set(account.id, setTimeout(forget, unusedMs, account.id).unref())
  // One after another: after a restart all devices come at once.
  turns
    .take("reading", async () => {
      if (store.db.open) await readAhead({ store, account })
    })
    // A search meets the fault again and answers it. Unheard, it would end the server.
    .catch(error => console.error("texts", account.id, error))
}
