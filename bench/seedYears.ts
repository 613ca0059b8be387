/*
 * Writes a large linked space into the store for the benchmarks. It first builds the list of notes
 * in memory, since a block may link to a note further down the list, and then writes each note
 * with its blocks and their references in one transaction. Texts, links and dates follow from the
 * index, while ids are random.
 */
import { finish } from "../server/fairness/groupCommit.ts"
import { updateRefs } from "../server/links/blockRefs.ts"
import type { Store } from "../server/store/openStore.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"

const noteCount = 10_000
const dayCount = 3650
/** Together some 300,000. */
const blocksPerNote = 22

const words =
  "soil water morning letter reading garden winter plan river 学习 记忆 间隔 复习 工作 计划 memory ease factor draft talk".split(
    " ",
  )

/** The same text for the same numbers. */
const lineOf = (note: number, block: number): string =>
  Array.from({ length: 10 }, (_, n) => words[(note * 7 + block * 13 + n * n) % words.length]).join(
    " ",
  )

/** Ten years of notes and days, which link to each other. */
export const seedYears = (store: Store, spaceId: string): void => {
  const now = new Date().toISOString()
  const today = todayString()
  const notes = Array.from({ length: noteCount + dayCount }, (_, n) => {
    // Daily notes follow the 10,000 ordinary ones and go back from yesterday: n = 10,000 gives -1
    // day, n = 13,649 gives -3,650.
    const day = n < noteCount ? null : addDays(today, noteCount - n - 1)
    return {
      id: crypto.randomUUID(),
      title: day ?? `${words[n % words.length]} ${words[(n >> 3) % words.length]} ${n}`,
      class_id: day ? "RootDailyNote" : "RootPage",
      properties: JSON.stringify(day ? { date: day } : {}),
    }
  })
  store.transaction(() => {
    const shared = {
      space_id: spaceId,
      version: store.nextVersion(spaceId),
      created_at: now,
      updated_at: now,
    }
    notes.forEach((note, n) => {
      // The day repeats after 3,650 notes, so ordinary notes share their days of writing.
      const day = addDays(today, -(n % dayCount))
      const written = { created_at: `${day}T01:00:00.000Z`, updated_at: `${day}T02:00:00.000Z` }
      // `written` must come last, as it replaces the two timestamps that `shared` also carries.
      store.writeRow("objects", { ...note, ...shared, ...written })
      for (let block = 0; block < blocksPerNote; block++) {
        const text = { type: "text", text: lineOf(n, block) }
        // The modulus keeps targets among the ordinary notes: note 0, block 8 links to note 7,816.
        const target = notes[(n * 31 + block * 977) % noteCount]!
        // Blocks 0, 8 and 16 carry a link, so three of a note's 22.
        const content = block % 8 ? [text] : [text, { type: "wikiLink", attrs: { id: target.id } }]
        const row = {
          id: crypto.randomUUID(),
          object_id: note.id,
          sort_key: `a${1000 + block}`,
          part: "notes",
          content: JSON.stringify(content),
          ...shared,
        }
        store.writeRow("blocks", row)
        finish(updateRefs(store, undefined, row))
      }
    })
  })
}
