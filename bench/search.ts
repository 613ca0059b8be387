/*
 * Times the server's reading functions directly, without HTTP, on a temporary store filled with
 * 2000 notes in English and Chinese. The first count runs alone, because it also has to read all
 * texts, and a timer beside it records how long the thread was blocked. Everything after that runs
 * 15 times in turn and reports the median. The store and its folder are removed at the end.
 */
import { randomUUID } from "node:crypto"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { createRandom } from "../harness/random.ts"
import { createStarterSpace } from "../server/accounts/starterSpace.ts"
import { memoryFor } from "../server/fairness/memoryBudget.ts"
import { createBreaks } from "../server/fairness/turns.ts"
import { type Reader, readNotes } from "../server/read/liveNotes.ts"
import { notesWithContent } from "../server/read/notePreviews.ts"
import { relatedNotes } from "../server/read/relatedNotes.ts"
import { countHits, searchBlocks, searchInNotes } from "../server/read/searchNotes.ts"
import { unlinkedMentions } from "../server/read/unlinkedMentions.ts"
import { openStore, type Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { elapsed, type Figure, median } from "./figure.ts"

/**
 * Together with `blocksPerNote` this makes the 100,000 blocks that the names of the figures state,
 * so change them together.
 */
const noteCount = 2000
const blocksPerNote = 50

const english =
  "the a of with plan review project meeting notes budget garden travel draft question answer history morning library client editor outline journal release research violin"
const chinese =
  "我们 今天 的 了 在 讨论 项目 计划 会议 记录 预算 问题 学习 阅读 历史 早上 图书馆 编辑 大纲 日记 发布 研究 花园 旅行 小提琴"

/** Early words are the frequent ones, as in any language. */
const sentences = (seed: number) => {
  const random = createRandom(seed)
  // The power pushes the choice towards the front of the list. With 25 English words, a random 0.5
  // becomes 0.18 and picks index 4, "plan"; "violin" at the end needs more than 0.98.
  const pick = (words: readonly string[]) => words[Math.floor(words.length * random.next() ** 2.5)]!
  const [latin, han] = [english.split(" "), chinese.split(" ")]
  return () => {
    const count = 5 + random.below(20)
    // Chinese words are joined without spaces, so a search has to find them inside unbroken text.
    return random.below(2)
      ? `${Array.from({ length: count }, () => pick(latin)).join(" ")}, always`
      : `${Array.from({ length: count }, () => pick(han)).join("")}，always`
  }
}

const fill = (store: Store, spaceId: string): void => {
  const sentence = sentences(7)
  // All ids exist before the first row is written, so a block can link to a note that comes later.
  const ids = Array.from({ length: noteCount }, () => randomUUID())
  for (let note = 0; note < noteCount; note++) {
    // Each note is a minute younger than the one before, which gives them a clear order in time.
    const at = new Date(1.7e12 + note * 60_000).toISOString()
    const stamps = { space_id: spaceId, version: note, created_at: at, updated_at: at }
    const objectId = ids[note]!
    const title = `Note ${note}`
    // One transaction for each note with its 50 blocks, instead of a commit for every row.
    store.transaction(() => {
      const object = { id: objectId, title, class_id: "RootPage", properties: "{}", ...stamps }
      store.writeRow("objects", object)
      for (let line = 0; line < blocksPerNote; line++) {
        const text = { type: "text", text: sentence() }
        const link = { type: "wikiLink", attrs: { id: ids[(note * 7 + line * 13) % noteCount] } }
        // Every second line links to another note.
        const content = JSON.stringify(line % 2 ? [text, link] : [text])
        const place = { object_id: objectId, part: "notes", kind: "text", sort_key: `a${line}` }
        store.writeRow("blocks", { id: randomUUID(), content, ...place, ...stamps })
      }
    })
  }
}

/** Measures how long work keeps the thread to itself. */
const watchTurns = () => {
  let last = performance.now()
  let longest = 0
  // While other work holds the thread, the timer can't fire. If that lasts 80 ms, the next look
  // finds a gap of about 80 ms.
  const look = () => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }
  const timer = setInterval(look, 1)
  return () => {
    clearInterval(timer)
    // A last look counts the stretch since the last tick, which the timer no longer gets to see.
    look()
    return longest
  }
}

export const run = async (): Promise<Figure[]> => {
  const folder = mkdtempSync(join(tmpdir(), "morvi-search-"))
  const store = openStore(folder)
  const account = { id: "reader", name: "reader" }
  const source = { store, account, takeBreak: createBreaks(), room: memoryFor.reading.open("") }
  const ask = <T>(read: (reader: Reader) => Promise<T>) => readNotes(source, read)
  createStarterSpace(store, account, "en")
  // Takes the user's first space, so the starter space has to be created before.
  fill(store, spacesOfUser(store, account.id)[0]!)

  // Started after the filling, whose long synchronous writes would otherwise count as waiting.
  // Reading the result below also stops the timer, before the other measurements begin.
  const longestWait = watchTurns()
  const first = await elapsed(() => ask(reader => countHits(reader, "first")))
  const figures: Figure[] = [
    { name: "reading all texts, once after a start", value: first, unit: "ms" },
    { name: "the longest that others wait for it", value: longestWait(), unit: "ms", limit: 100 },
  ]
  // Each round waits for the one before, so no two compete. Without a limit the figure carries
  // none, and is printed without a verdict.
  const measure = async (name: string, work: () => unknown, limit?: number) => {
    const times: number[] = []
    for (let round = 0; round < 15; round++) times.push(await elapsed(work))
    figures.push({ name, value: median(times), unit: "ms", ...(limit && { limit }) })
  }
  // "always" stands in every block.
  const queries = [
    "小提",
    "我们",
    "的",
    "th",
    "violin",
    "always",
    "the plan",
    "我们 always",
    "没有这个",
  ]
  // The queries range from a word in every generated block to one that occurs in none of them,
  // with parts of words such as "th" and "小提" between.
  for (const query of queries) {
    await measure(
      `search "${query}" in 100,000 blocks`,
      () => ask(reader => searchBlocks(reader, query, 24)),
      50,
    )
    await measure(`count "${query}" by note`, () => ask(reader => countHits(reader, query)), 50)
  }
  // Listed once outside the clock, so that the figures below leave out the cost of fetching this
  // list.
  const notes = await ask(async reader => (await reader.list()).notes)
  const page = notes.slice(0, 30)
  await measure("hits of 30 notes", () => ask(reader => searchInNotes(reader, page, "always", 50)))
  const mention = { objectId: "", names: ["violin", "小提琴"], longerNames: [], limit: 500 }
  await measure("unlinked mentions", () => ask(reader => unlinkedMentions(reader, mention)))
  await measure("related notes", () => ask(reader => relatedNotes(reader, notes[0]!.id, 10)))
  await measure("notes with content", () => ask(reader => notesWithContent(reader, notes)))
  // Closed first, because its files lie in the folder that is deleted next.
  store.close()
  rmSync(folder, { recursive: true })
  return figures
}
