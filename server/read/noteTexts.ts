import { linkLabel, sliceContent, type TitleOf } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { type SearchableText, searchableText } from "#model/find/lineSearch.ts"
import { blockSearchText, hasMediaName, namedMediaKinds } from "#model/links/mediaFiles.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { Account } from "../accounts/accounts.ts"
import { inRoom, memoryForTexts } from "../fairness/memoryBudget.ts"
import { ownerOf } from "../fairness/owners.ts"
import { backgroundStretchMs, createBreaks, createTurns } from "../fairness/turns.ts"
import { bodyBucket, type SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type Reader, readNotes } from "./liveNotes.ts"

/** In characters. Of a line as long as a book only the beginning is read, since others wait meanwhile. */
const longestLine = 200_000

/** The content of a stored block. Broken content is repaired. */
export const readContent = (content: SqlValue | undefined): InlineContent => {
  const nodes = typeof content === "string" ? readStoredContent(content) : []
  if (String(content).length <= longestLine) return nodes
  // A copy, since a part of a text keeps all of it in memory.
  return structuredClone(sliceContent(nodes, 0, longestLine))
}

/** The titles for the links of one line. They come in until they are as long as a book together. */
export const titlesInLine = (titleOf: TitleOf): TitleOf => {
  let rest = longestLine
  return id => {
    const title = titleOf(id)?.slice(0, rest)
    rest -= title?.length ?? 0
    return title
  }
}

/**
 * The props of blocks whose file name or title is searched, and null for others. Those of tables are large
 * and aren't needed.
 */
export const mediaProps = (kind: SqlValue | undefined, props: SqlValue | undefined): unknown =>
  hasMediaName(kind) ? parseJsonText(textOf(props)) : null

/** The searchable text of a block. */
export interface BlockText extends SearchableText {
  readonly id: string
}

interface KeptText extends BlockText {
  /**
   * The text with the titles of linked notes, which can change at any time. Undefined without such titles.
   */
  readonly withTitles?: (titleOf: TitleOf) => BlockText
  /** The length of the stored content. Its links are kept for the titles, also if they have no text. */
  readonly stored: number
}

/**
 * Builds the text with the titles of linked notes. It is kept until one of the titles changes, since each
 * search needs it. A thousand links to long titles make a text that is only built when it is needed.
 */
const textWithTitles = (
  id: string,
  content: InlineContent,
  longestKept: number,
  read: (titleOf: TitleOf) => string,
): KeptText["withTitles"] => {
  const ids = content.flatMap(node =>
    node.type === "wikiLink" && !linkLabel(node.attrs) ? [node.attrs.id] : [],
  )
  if (ids.length === 0) return undefined
  let titles: readonly (string | undefined)[] | undefined
  let text: BlockText | undefined
  return titleOf => {
    if (text && ids.every((target, at) => titleOf(target) === titles?.[at])) return text
    const built = { id, ...searchableText(read(titleOf)) }
    const isKept = built.text.length <= longestKept
    text = isKept ? built : undefined
    titles = isKept ? ids.map(titleOf) : undefined
    return built
  }
}

interface StoredText {
  readonly id: string
  readonly content: string | null
  readonly kind: string | null
  readonly props: string | null
}

const toText = ({ id, content, kind, props }: StoredText): KeptText[] => {
  const nodes = readContent(content)
  const settings = mediaProps(kind, props)
  const read = (titleOf?: TitleOf) =>
    blockSearchText(nodes, kind, settings, titleOf && titlesInLine(titleOf))
  const text = searchableText(read())
  const stored = String(content).length
  const withTitles = textWithTitles(id, nodes, text.text.length + 2 * stored, read)
  if (withTitles) return [{ id, ...text, withTitles, stored }]
  return text.text ? [{ id, ...text, stored }] : []
}

/**
 * How many bytes are kept in memory, as `sizeOf` counts them. Ten years of notes take some 40 million; reading only a
 * few of them from the disk takes longer than the whole search. Searches in larger accounts do that. Notes beyond
 * `ofNote` aren't kept, but read in pieces of `ofPiece` each time.
 */
const limits = {
  ofAccount: memoryForTexts / 2,
  ofAll: memoryForTexts,
  ofNote: 1_000_000,
  ofPiece: 200_000,
}

/** For the objects of a line, in bytes. */
const lineSize = 100

/** Texts with any other letter than those of Western Europe take two bytes for each. */
const isWide = (text: string): boolean => /[^\0-\xff]/.test(text)

/** The memory for a text, in bytes, with some for its objects and for the version with titles. */
const sizeOf = ({ text, plain, withTitles, stored }: KeptText): number => {
  const characters =
    (withTitles ? 4 * text.length + 2 * stored : text.length) + (plain === text ? 0 : plain.length)
  return (isWide(text) ? 2 : 1) * characters + lineSize
}

const sizeOfAll = (texts: readonly KeptText[]): number =>
  texts.reduce((sum, text) => sum + sizeOf(text), 100)

/** The notes of one account that are in memory. */
interface Holding {
  readonly objectIds: Set<string>
  size: number
}

interface Kept {
  readonly texts: readonly KeptText[]
  readonly size: number
  readonly holding: Holding
}

/**
 * The texts of notes in memory. A search through a hundred thousand blocks takes some milliseconds here. A
 * full-text index would take ten times as long for common words and slow down each write.
 */
const cacheOf = perStore(store => {
  const kept = new Map<string, Kept>()
  /** By account id. The account that was used last is at the end. */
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
    markUsed: (accountId: string): void => {
      const holding = holdingOf(accountId)
      holdings.delete(accountId)
      holdings.set(accountId, holding)
    },
    /**
     * Keeps the texts of a note, unless the account already has as much as it may, and returns whether it does. Drops
     * the texts of other accounts when all together take too much.
     */
    keep: (accountId: string, objectId: string, texts: readonly KeptText[]): boolean => {
      const holding = holdingOf(accountId)
      const size = sizeOfAll(texts)
      if (holding.size + size > limits.ofAccount) return false
      drop(objectId)
      kept.set(objectId, { texts, size, holding })
      holding.objectIds.add(objectId)
      holding.size += size
      total += size
      for (const id of holdings.keys()) {
        if (total <= limits.ofAll || id === accountId) break
        forget(id)
      }
      return true
    },
  }
})

const statements = perStore(({ db }) => {
  const ofNote = "FROM blocks WHERE object_id = ? AND deleted_at IS NULL"
  // Props of tables repeat all their cells and aren't read.
  const kinds = namedMediaKinds.map(kind => `'${kind}'`).join()
  const columns = `id, content, kind, iif(kind IN (${kinds}), props, NULL) AS props`
  return {
    // Measures a note only up to the limit.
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

/** Counts texts that aren't kept, for as long as the reader looks through them. */
function* counted({ room }: Reader, texts: readonly KeptText[]): Generator<readonly KeptText[]> {
  const size = sizeOfAll(texts)
  room.need(size)
  try {
    yield texts
  } finally {
    room.leave(size)
  }
}

/**
 * The texts of a note's blocks, the last changed first. Very long notes come in several pieces, so that
 * other requests are answered in between; there the newest block is first.
 */
export function* textsOf(reader: Reader, objectId: string): Generator<readonly KeptText[]> {
  const { store, account } = reader
  const cache = cacheOf(store)
  const known = cache.get(objectId)
  if (known) {
    yield known
    return
  }
  const sql = statements(store)
  if (sql.size.get(objectId)! < limits.ofNote) {
    const texts = sql.all.all(objectId).flatMap(toText)
    if (cache.keep(account.id, objectId, texts)) yield texts
    else yield* counted(reader, texts)
    return
  }
  let piece: KeptText[] = []
  let size = 0
  let ids = sql.idsBefore.all(objectId, Number.MAX_SAFE_INTEGER)
  while (ids.length > 0) {
    for (const { id } of ids) {
      const block = sql.one.get(id)
      // Thousands of empty lines take their time, too.
      size += lineSize
      for (const text of block ? toText(block) : []) {
        piece.push(text)
        size += sizeOf(text)
      }
      if (size < limits.ofPiece) continue
      yield* counted(reader, piece)
      piece = []
      size = 0
    }
    ids = sql.idsBefore.all(objectId, ids.at(-1)!.place)
  }
  yield* counted(reader, piece)
}

/** The time after which an account's texts are dropped. Open devices ask for a new token every hour. */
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

/** Reads an account's notes into memory until the limit is reached. */
const readAhead = async (reader: Reader): Promise<void> => {
  const { store, takeBreak } = reader
  const { notes, titleOf } = await reader.list()
  for (const { id } of notes) {
    await takeBreak()
    if (!store.db.open) return
    const [texts = []] = textsOf(reader, id)
    for (const { withTitles } of texts) withTitles?.(titleOf)
    if (!cacheOf(store).get(id)) return
  }
}

/**
 * Reads the texts of an account into memory when it is used, so that its first search is fast. Drops them
 * some time after the last use.
 */
export const keepTextsFor = (store: Store, account: Account): void => {
  const { lastUses, turns, forget } = usersOf(store)
  cacheOf(store).markUsed(account.id)
  const lastUse = lastUses.get(account.id)
  if (lastUse) {
    lastUse.refresh()
    return
  }
  lastUses.set(account.id, setTimeout(forget, unusedMs, account.id).unref())
  // One account after another, since all devices return at once after a restart.
  turns
    .take("reading", async () => {
      const takeBreak = createBreaks(undefined, backgroundStretchMs)
      if (!store.db.open) return
      await inRoom({ part: "reading", owner: ownerOf(store, account.id) }, room =>
        readNotes({ store, account, takeBreak, room }, readAhead),
      )
    })
    // A search that meets the same error reports it. Uncaught, it would end the server.
    .catch(error => console.error("texts", account.id, error))
}
