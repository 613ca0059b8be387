import { beginsSpaced } from "#model/find/wordBounds.ts"
import { classIds, datedKeys, legacyPeriodClassIds } from "#model/objects/builtinClasses.ts"
import { searchKey } from "#model/titles/titleKeys.ts"
import { readWithBreaks } from "../fairness/groupCommit.ts"
import { objectsNaming } from "../links/namingObjects.ts"
import { perStore } from "../store/openStore.ts"
import type { LiveNote, Reader } from "./liveNotes.ts"
import { previewLines } from "./notePreviews.ts"
import { textsOf } from "./noteTexts.ts"

interface RelatedAnswer {
  readonly status: "ready" | "too_short" | "not_applicable"
  readonly items: readonly {
    readonly objectId: string
    readonly score: number
    readonly preview: string
  }[]
}

/** Notes of these classes aren't suggested: their own pages list the notes that belong to them. */
const unrelatedClasses: ReadonlySet<string> = new Set([
  ...datedKeys.keys(),
  ...Object.values(legacyPeriodClassIds),
  classIds.tag,
  classIds.task,
  classIds.database,
  classIds.template,
])

const statements = perStore(({ db }) => ({
  targets: db
    .prepare<[string], string>(
      "SELECT DISTINCT target_object_id FROM refs WHERE object_id = ? AND target_object_id NOT NULL",
    )
    .pluck(),
  sources: db
    .prepare<[string, string], string>(
      `SELECT DISTINCT object_id FROM refs
       WHERE target_object_id = ? AND space_id = (SELECT space_id FROM objects WHERE id = ?)`,
    )
    .pluck(),
  tags: db
    .prepare<[string], string>(
      `SELECT value FROM objects, json_each(objects.properties, '$.tags')
       WHERE objects.id = ? AND json_each.type = 'text'`,
    )
    .pluck(),
}))

const segmenter = new Intl.Segmenter("zh", { granularity: "word" })

/** The part of a note that is read for its words, in characters. The latest changes come first. */
const longestText = 10_000
const mostWords = 24

/** In characters. A longer one is no word, and to look for it in long texts takes seconds. */
const longestWord = 100

/** Whether a word is long enough to have a meaning of its own. */
const isTelling = (word: string): boolean =>
  /\p{L}/u.test(word) && word.length >= (beginsSpaced(word) ? 4 : 2) && word.length <= longestWord

/** The words that may tell what a note is about, the most frequent first. */
const wordsOf = (reader: Reader, note: LiveNote): string[] => {
  let text = searchKey(note.title)
  const [latest = []] = textsOf(reader, note.id)
  for (const block of latest) {
    if (text.length > longestText) break
    text += `\n${block.text}`
  }
  const counts = new Map<string, number>()
  for (const { segment, isWordLike } of segmenter.segment(text.slice(0, longestText))) {
    if (isWordLike && isTelling(segment)) counts.set(segment, (counts.get(segment) ?? 0) + 1)
  }
  return [...counts].sort((a, b) => b[1] - a[1]).map(([word]) => word)
}

/** With fewer words and no links or tags, nothing can be said about a note's subject. */
const fewestWords = 5

/**
 * The number of shared words that make two notes related. One could be chance. A link or tag counts as
 * much as this.
 */
const enoughShared = 2

interface LinesOfNotes {
  /** For each word, how many lines of each note have it. */
  readonly having: readonly ReadonlyMap<string, number>[]
  /** How many lines each note has, compared with the average. */
  readonly lengthOf: (id: string) => number
}

const countLines = async (
  reader: Reader,
  notes: readonly LiveNote[],
  words: readonly string[],
): Promise<LinesOfNotes> => {
  const having = words.map(() => new Map<string, number>())
  const lengths = new Map<string, number>()
  let total = 0
  for (const { id } of notes) {
    for (const texts of textsOf(reader, id)) {
      words.forEach((word, index) => {
        let count = 0
        for (const { text } of texts) if (text.includes(word)) count++
        if (count) having[index]!.set(id, (having[index]!.get(id) ?? 0) + count)
      })
      lengths.set(id, (lengths.get(id) ?? 0) + texts.length)
      total += texts.length
      await reader.takeBreak()
    }
  }
  const average = total / lengths.size || 1
  return { having, lengthOf: id => (lengths.get(id) ?? 0) / average }
}

/**
 * How much it means that a note has something in some of its lines. A long note has most words and links
 * somewhere, so there they only count in full if many lines have them.
 */
const weightOfLines = (count: number, length: number): number =>
  Math.min(1, (2 * count) / (count + length))

/**
 * The notes that are linked with this one or share links, tags or words with it. What they share counts
 * more if few notes have it, and not at all if many do.
 */
export const relatedNotes = async (
  reader: Reader,
  objectId: string,
  limit: number,
): Promise<RelatedAnswer> => {
  const { store, takeBreak } = reader
  const sql = statements(store)
  const { notes } = await reader.list()
  const self = notes.find(({ id }) => id === objectId)
  if (!self || unrelatedClasses.has(self.class_id)) return { status: "not_applicable", items: [] }

  const targets = sql.targets.all(objectId)
  const sources = sql.sources.all(objectId, objectId)
  const tags = sql.tags.all(objectId)
  const words = wordsOf(reader, self)
  if (words.length < fewestWords && targets.length + sources.length + tags.length === 0) {
    return { status: "too_short", items: [] }
  }

  const { having, lengthOf } = await countLines(reader, notes, words.slice(0, mostWords))
  const common = Math.max(5, notes.length / 10)
  const scores = new Map<string, { score: number; shared: number }>()
  /** Takes the weight of what is shared for each note that has it. */
  const share = (weights: ReadonlyMap<string, number>) => {
    if (weights.size > common) return
    const rarity = Math.log(1 + notes.length / weights.size)
    for (const [id, weight] of weights) {
      const { score, shared } = scores.get(id) ?? { score: 0, shared: 0 }
      scores.set(id, { score: score + weight * rarity, shared: shared + weight })
    }
  }
  const linking = (id: string) =>
    sql.sources
      .all(id, objectId)
      .map(source => [source, enoughShared * weightOfLines(1, lengthOf(source))] as const)
  for (const id of new Set([...targets, ...sources])) share(new Map([[id, enoughShared]]))
  const ownTags = new Set(tags)
  const spaceId = String(store.readRow("objects", objectId)?.space_id)
  for (const id of targets) {
    if (ownTags.has(id)) continue
    share(new Map(linking(id)))
    await takeBreak()
  }
  for (const id of ownTags) {
    const tagged = await readWithBreaks(objectsNaming(store, spaceId, id), takeBreak)
    share(new Map([...linking(id), ...tagged.map(other => [other, enoughShared] as const)]))
    await takeBreak()
  }
  for (const counts of having) {
    share(new Map([...counts].map(([id, n]) => [id, weightOfLines(n, lengthOf(id))])))
  }

  const related = notes
    .filter(note => note !== self && !unrelatedClasses.has(note.class_id))
    .flatMap(({ id }) => {
      const { score, shared } = scores.get(id) ?? { score: 0, shared: 0 }
      return shared >= enoughShared ? [{ objectId: id, score }] : []
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
  const items: RelatedAnswer["items"][number][] = []
  for (const item of related) {
    const lines = await previewLines(reader, item.objectId, 2)
    items.push({ ...item, preview: lines.map(({ text }) => text).join(" · ") })
  }
  return { status: "ready", items }
}
