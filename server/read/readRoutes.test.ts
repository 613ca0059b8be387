/*
 * Drives the read endpoints over HTTP against a real server on a temporary data folder, with notes
 * written straight into the store, and compares the JSON answers. One server and one signed-in
 * session serve all the tests, while `beforeEach` swaps the account's spaces for a fresh one,
 * whose id the writing helpers take from `spaceId`. `writeNote` writes an object row and passes
 * its lines to `writeBlock`; both draw version and times from the `minute` counter, so what is
 * written later counts as newer. A few tests call `readNotes` directly with an account of their
 * own, to count turns of the event loop or move timers.
 */
import { randomUUID } from "node:crypto"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import { signInAt } from "../../harness/testClient.ts"
import { memoryFor } from "../fairness/memoryBudget.ts"
import { backgroundStretchMs, createBreaks } from "../fairness/turns.ts"
import { type RunningServer, startServer } from "../startServer.ts"
import type { Row } from "../store/buckets.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { chosenNotes, readNotes } from "./liveNotes.ts"
import { notesWithContent } from "./notePreviews.ts"
import { keepTextsFor } from "./noteTexts.ts"
import { countHits } from "./searchNotes.ts"

let folder: string
let server: RunningServer
let cookie: string
let spaceId: string
let minute = 0

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "morvi-read-"))
  // Port 0 lets the system pick a free port, so requests have to go by `server.url`.
  server = await startServer({ dataDir: folder, port: 0 })
  const answer = await signInAt(server.url, { name: "Ann", password: "secret word" })
  // Only the name and value before the first semicolon belong in a `cookie` header; the attributes
  // after them are meant for a browser.
  cookie = answer.headers.get("set-cookie")!.split(";")[0]!
})

afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

const addSpace = (owner: string): string => {
  const id = randomUUID()
  server.store.writeRow("spaces", { id, created_by: owner, name: owner, created_at: "2026" })
  return id
}

// Each test has its own space, so that searches only find its own notes.
beforeEach(() => {
  const { store } = server
  // `beforeAll` makes the only sign-in here, so the first account is taken to be Ann's.
  const ann = store.db.prepare<[], string>("SELECT id FROM accounts").pluck().get()!
  // Only Ann's spaces go. Those that tests add for other owners stay in the store, and later tests
  // rely on their notes not being found.
  for (const id of spacesOfUser(store, ann)) store.removeRow("spaces", id)
  spaceId = addSpace(ann)
})

const post = (name: string, body: unknown) =>
  fetch(`${server.url}/api/read/${name}`, {
    method: "POST",
    headers: { cookie },
    body: JSON.stringify(body),
  })

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape, judged by the tests
const ask = async (name: string, body: unknown = {}): Promise<any> =>
  (await post(name, body)).json()

const stamps = () => {
  // The counter moves on before `version` is read: the first call gives the base time with version
  // 1, the second a time one minute later with version 2.
  const at = new Date(1.7e12 + minute++ * 60_000).toISOString()
  return { version: minute, created_at: at, updated_at: at }
}

const text = (value: string, ...marks: { type: string; attrs?: object }[]) => ({
  type: "text",
  text: value,
  marks,
})
const link = (id: string, label?: string) => ({ type: "wikiLink", attrs: { id, label } })

type Content = string | readonly object[]

/**
 * A string becomes one text node and an empty string an empty list, while an array is stored as it
 * is, malformed or not. Passing the `id` of an existing block writes that row again, which is how
 * tests edit, move or delete a line.
 */
const writeBlock = (objectId: string, content: Content, columns: Partial<Row> = {}): string => {
  const nodes = typeof content === "string" ? (content ? [text(content)] : []) : content
  const id = columns.id ?? randomUUID()
  // The default sort key uses `minute` before `stamps()` raises it, padded so that the order of
  // strings is the order of writing: `a000009` comes before `a000010`. `columns` follows the
  // defaults to override them, and `id` comes last so that an undefined one in `columns` can't
  // erase the generated id.
  server.store.writeRow("blocks", {
    space_id: spaceId,
    object_id: objectId,
    sort_key: `a${String(minute).padStart(6, "0")}`,
    part: "notes",
    kind: "text",
    content: JSON.stringify(nodes),
    ...stamps(),
    ...columns,
    id,
  })
  return id
}

/**
 * `columns` reaches only the object row; the blocks keep their defaults, including the current
 * `spaceId`. The returned block ids are in the order of `blocks`.
 */
const writeNote = (title: string, blocks: readonly Content[], columns: Partial<Row> = {}) => {
  const id = columns.id ?? randomUUID()
  const place = { space_id: spaceId, class_id: classIds.page, properties: "{}" }
  server.store.writeRow("objects", { title, ...place, ...stamps(), ...columns, id })
  return { id, blocks: blocks.map(content => writeBlock(id, content)) }
}

const textsOf = (answer: { rows: { text: string }[] }) => answer.rows.map(row => row.text)

const chinese = "我们今天讨论机器学习的计划"
const mixed = "用 SQLite 存笔记，比 Postgres 省心"
const latin = "The quick Brown fox, at 100% of its speed"
/** With the quotation marks that phones write. */
const phone = "The fox’s “Café”"
const code = `if (a_b && "c") return x*`
/**
 * The hard break is read as a space, so this line is found as `价格 Apples`.
 */
const table = [text("价格"), { type: "hardBreak" }, text("Apples")]

// Every query runs against the same lines. `学器` fails because the characters of a word must be
// adjacent and in order, while words split by a space may come in any order, as `计划 今天` shows.
// Case, accents, curly quotes and full-width commas make no difference. `%`, `_`, `*` and `OR` are
// plain text: `_` finds `a_b`, but `axb` doesn't. A blank query finds nothing.
test.each<[query: string, found: string[]]>([
  ["机器学习", [chinese]],
  ["学习", [chinese]],
  ["的", [chinese]],
  ["器学习的计", [chinese]],
  ["学器", []],
  ["计划 今天", [chinese]],
  ["sqlite 笔记", [mixed]],
  ["QLit", [mixed]],
  ["笔记，比", [mixed]],
  ["笔记,比", [mixed]],
  ["BROWN FOX", [latin]],
  ["fox's", [phone]],
  ['"CAFE\u0301"', [phone]],
  ["cafe", [phone]],
  ["quíck fóx", [latin]],
  ["fox  quick", [latin]],
  ["fox slow", []],
  ["ow", [latin]],
  ["100%", [latin]],
  ["%", [latin]],
  ["_", [code]],
  ["a_b", [code]],
  ["axb", []],
  ['"c"', [code]],
  ["x*", [code]],
  ["qui*", []],
  ["fox OR slow", []],
  ["' OR 1=1 --", []],
  ["价格", ["价格 Apples"]],
  ["apples", ["价格 Apples"]],
  ["lease 2026.pdf", ["signed Lease 2026.pdf"]],
  ["signed lease", ["signed Lease 2026.pdf"]],
  ["whale song", ["Whale Song"]],
  ["hidden", []],
  ["", []],
  [" ", []],
])("a search for %j finds %j", async (query, found) => {
  writeNote("Texts", [chinese, mixed, latin, phone])
  const { id } = writeNote("More", [])
  writeBlock(id, code, { kind: "code" })
  writeBlock(id, table, { kind: "table" })
  const media = (kind: string, props: object) => ({ kind, props: JSON.stringify(props) })
  // A file's name is searched together with the line's text, and so is a video's title below. The
  // `mime` here and the name of the image aren't, which is why `hidden` finds nothing.
  writeBlock(id, "signed", media("file", { name: "Lease 2026.pdf", mime: "hidden" }))
  writeBlock(id, "", media("video", { title: "Whale Song" }))
  writeBlock(id, "", media("image", { name: "hidden.png" }))
  expect(textsOf(await ask("search", { query, limit: 24 }))).toEqual(found)
  const { groups } = await ask("search-groups", { query })
  // Each query that finds something finds one line of one note, hence a single group with a count
  // of 1.
  expect(groups.map(({ n }: { n: number }) => n)).toEqual(found.length ? [1] : [])
})

test("texts with the letters as they were typed come first, whatever their age", async () => {
  writeNote("Old", ["my resume"])
  writeNote("Linked", ["Résumé of work", "to resumé work"])
  writeNote("New", ["a résumé"])
  const found = async (query: string) => textsOf(await ask("search", { query, limit: 2 }))
  // `my resume` is in the oldest note but is the only line without accents, so it leads; the
  // newest of the accented lines takes the second place.
  expect(await found("resume")).toEqual(["my resume", "a résumé"])
  // `Résumé of work` has the typed accents too, so here age decides between the two notes.
  expect((await found("résumé"))[0]).toBe("a résumé")
})

test("the words together come first, then the last edited notes, none of which fills the list", async () => {
  const old = writeNote("Old", ["red apple"])
  writeNote("Older words apart", ["apple, red"])
  const many = Array.from({ length: 10 }, (_, i) => `apple ${i} red`)
  writeNote("Open", many)
  // The line with the words side by side wins although its note is the oldest. Then the newest
  // note gives its three latest lines, the older note gets a place, and only the sixth place goes
  // back to `Open`.
  expect(textsOf(await ask("search", { query: "red apple", limit: 6 }))).toEqual([
    "red apple",
    "apple 9 red",
    "apple 8 red",
    "apple 7 red",
    "apple, red",
    "apple 6 red",
  ])
  // With a single place the oldest note still wins it, so the ranking has to happen before the
  // list is cut.
  const [first] = (await ask("search", { query: "red apple", limit: 1 })).rows
  expect(first).toMatchObject({
    id: old.blocks[0],
    object_id: old.id,
    part: "notes",
    title: "Old",
    content: JSON.stringify([text("red apple")]),
  })
})

test("whole words come first, and words may stand in different lines and the title", async () => {
  const apart = writeNote("Night animals", ["a moth", "the bat", "more"])
  const whole = writeNote("Old", ["A moth, a bat"])
  const parts = writeNote("New", ["batch of moths"])
  const { rows } = await ask("search", { query: "moth bat", limit: 24 })
  // The older note leads because it has both as whole words; `batch of moths` only has them as
  // parts of words. The note with the words in separate lines comes last, its later line first.
  expect(textsOf({ rows })).toEqual(["A moth, a bat", "batch of moths", "the bat", "a moth"])
  const { groups } = await ask("search-groups", { query: "moth bat" })
  // Groups come newest note first, not by rank. `closeness` is 0 for whole words in one line, 1
  // for parts of words in one line and 2 for words spread over lines; the line `more` has neither
  // word and isn't counted in `n`.
  expect(groups).toEqual([
    { object_id: parts.id, n: 1, closeness: 1 },
    { object_id: whole.id, n: 1, closeness: 0 },
    { object_id: apart.id, n: 2, closeness: 2 },
  ])
  // `animals` stands only in the title, so it helps the note to match but adds no line of its own.
  const within = { query: "animals bat", objectIds: [apart.id], perNote: 50 }
  expect(textsOf(await ask("search-in", within))).toEqual(["the bat"])
})

test("only live notes of the account are found", async () => {
  const at = new Date().toISOString()
  writeNote("Trashed", ["secret"], { deleted_at: at })
  writeNote("Deleted", ["secret"], { purged_at: at })
  // Only the object row names Ben's space; the block carries the current `spaceId`. The line must
  // stay hidden because of the note it belongs to, whatever space its own row names.
  const foreign = writeNote("Foreign", ["secret"], { space_id: addSpace("Ben") })
  const own = writeNote("Own", ["secret"])
  const ids = [foreign.id, own.id]
  const found = async (name: string, body: object) => {
    const answer = await ask(name, { query: "secret", ...body })
    // Endpoints name their list `rows` or `groups`, but the items of both have an `object_id`.
    return (answer.rows ?? answer.groups).map((row: Row) => row.object_id)
  }
  expect(await found("search", { limit: 24 })).toEqual([own.id])
  expect(await found("search-groups", {})).toEqual([own.id])
  expect(await found("search-in", { objectIds: ids, perNote: 50 })).toEqual([own.id])
  const mention = { objectId: "", names: ["secret"], limit: 500 }
  expect(await found("unlinked-mentions", mention)).toEqual([own.id])
  // A note that may not be read has no key at all in `previews`, rather than an empty list.
  expect(Object.keys((await ask("previews", { objectIds: ids, max: 4 })).previews)).toEqual([
    own.id,
  ])
  expect((await ask("calendar-content", { objectIds: ids })).ids).toEqual([own.id])
  expect((await ask("notes-with-content")).objectIds).toEqual([own.id])
  // `relatedNotes` looks the note up among the account's live notes, so a foreign id gets the same
  // answer as a class that has no related notes.
  expect((await ask("related", { objectId: foreign.id, limit: 10 })).status).toBe("not_applicable")
})

test("the title of a linked note is found where people read it", async () => {
  const clara = writeNote("Clara Sato", [])
  // These lines read `Contradicts the finding of Clara Sato`, `Asked her` and `Clara Sato`: a
  // label takes the place of the title, so the second line isn't found by the name.
  const linking = writeNote("Memory", [
    [text("Contradicts the finding of "), link(clara.id)],
    [text("Asked "), link(clara.id, "her")],
    [link(clara.id)],
  ])
  const found = async (query: string) => textsOf(await ask("search", { query, limit: 24 }))
  expect(await found("finding sato")).toEqual(["Contradicts the finding of Clara Sato"])
  expect(await found("clara sato")).toHaveLength(2)
  const within = { query: "sato", objectIds: [linking.id], perNote: 50 }
  expect(textsOf(await ask("search-in", within))).toHaveLength(2)

  const town = writeNote("城市更新", [])
  writeNote("日记", [[text("看了"), link(town.id), text("的案例")]])
  // This match starts in the link's title and ends in the text behind it, and the next one starts
  // in the text before the link. Both need the line joined into one text before it is searched.
  expect(await found("更新的案")).toEqual(["看了城市更新的案例"])
  expect(await found("了城市")).toEqual(["看了城市更新的案例"])

  // Writing the object again under the same id renames it. The lines that link to it aren't
  // written again, yet they have to be found by the new title and no longer by the old one.
  writeNote("Clara Weber", [], { id: clara.id })
  expect(await found("sato")).toEqual([])
  expect(await found("finding weber")).toEqual(["Contradicts the finding of Clara Weber"])
})

test("searches follow edits, moves and deletes", async () => {
  const from = writeNote("From", ["first words"])
  const to = writeNote("To", [])
  const [id = ""] = from.blocks
  const groups = async (query: string) => (await ask("search-groups", { query })).groups
  expect(await groups("first")).toMatchObject([{ object_id: from.id, n: 1 }])

  writeBlock(from.id, "second words", { id })
  expect(await groups("first")).toEqual([])
  expect(await groups("second")).toMatchObject([{ object_id: from.id, n: 1 }])

  writeBlock(to.id, "second words", { id })
  // `toMatchObject` also compares the length of arrays, so a hit left behind in the first note
  // would fail here.
  expect(await groups("second")).toMatchObject([{ object_id: to.id, n: 1 }])

  writeBlock(to.id, "second words", { id, deleted_at: new Date().toISOString() })
  expect(await groups("second")).toEqual([])
})

test("hits within notes come with the blocks above them", async () => {
  const { id, blocks } = writeNote("Deep", ["top"])
  const middle = writeBlock(id, "middle", { parent_id: blocks[0]! })
  const hits = ["hit 1", "hit 2", "hit 3"].map(hit => writeBlock(id, hit, { parent_id: middle }))
  const answer = await ask("search-in", { query: "hit", objectIds: [id], perNote: 2 })
  // `perNote` keeps the latest two of the three hits, newest first.
  expect(answer.rows.map((row: Row) => row.id)).toEqual([hits[2], hits[1]])
  const above = answer.ancestors.map((row: Row) => [row.hit, row.depth, row.id])
  // Depth 1 is the direct parent and higher numbers are further up. Blocks above several hits are
  // repeated for each of them, so a hit's path can be built from its own rows.
  expect(above).toEqual([
    [hits[2], 1, middle],
    [hits[2], 2, blocks[0]],
    [hits[1], 1, middle],
    [hits[1], 2, blocks[0]],
  ])
})

test("a note that is nested without end takes no more than another", async () => {
  const { id, blocks } = writeNote("Endless", ["top"])
  let parent_id = blocks[0]!
  server.store.transaction(() => {
    // The argument reads `parent_id` before the assignment replaces it, so each block hangs under
    // the one before and they form a single chain.
    for (let depth = 0; depth < 10_000; depth++) parent_id = writeBlock(id, "", { parent_id })
  })
  writeBlock(id, "bottom", { parent_id })
  const answer = await ask("search-in", { query: "bottom", objectIds: [id], perNote: 1 })
  // The path is cut at 100 blocks, although more than 10,000 lie above the hit.
  expect(answer.ancestors).toHaveLength(100)
  const { previews } = await ask("previews", { objectIds: [id], max: 5 })
  // Empty lines take no place in a preview, so the text at the far end of the chain comes right
  // after the first line.
  expect(previews[id].map((line: { text: string }) => line.text)).toEqual(["top", "bottom"])
})

// Latin names must stand as whole words, so `said` holds no `AI`, while Chinese text around a name
// needs no spaces. The longest name wins, as in `AI Lab`, and a place inside one of `longerNames`
// doesn't count. Text that is code or already a link is passed over, but a later plain `AI` in the
// same line is still found.
test.each<[content: Content, name: string | null, kind?: string]>([
  ["about ai today", "AI"],
  ["使用AI工具", "AI"],
  ["what he said", null],
  ["he said AI", "AI"],
  ["The AI Act passed", null],
  ["The AI Act is about AI", "AI"],
  ["the AI Lab opens", "AI Lab"],
  ["在人工智能领域", "人工智能"],
  [[text("AI", { type: "code" })], null],
  [[text("AI", { type: "link", attrs: { href: "https://a.example" } })], null],
  [[link("target", "AI")], null],
  [[link("target", "AI"), text(" and AI")], "AI"],
  ["AI", null, "code"],
])("the mention in %j is %j", async (content, name, kind = "text") => {
  // The target's own line says `AI` too. It must not be in the answer, since `objectId` names this
  // note.
  const target = writeNote("AI", ["AI itself"])
  const { id } = writeNote("Other", [])
  writeBlock(id, content, { kind })
  const names = ["AI", "AI Lab", "人工智能", ""]
  // `AI Act` isn't a name of the target; it only claims the places where it stands, so that the
  // `AI` in it is no mention.
  const question = { objectId: target.id, names, longerNames: ["AI Act"], limit: 500 }
  const { rows } = await ask("unlinked-mentions", question)
  expect(rows.map((row: Row) => row.name)).toEqual(name ? [name] : [])
  if (name) expect(rows[0]).toMatchObject({ title: "Other", object_class_id: classIds.page })
})

test("a preview reads from the top, with the titles of links", async () => {
  const friend = writeNote("Alice", [])
  const foreign = writeNote("Private", [], { space_id: addSpace("Ben") })
  const met = [text("Met "), link(friend.id), link(foreign.id)]
  const { id, blocks } = writeNote("Day", ["", met])
  writeBlock(id, "Last", { sort_key: "b" })
  // The bare `a` sorts before the generated keys, which have digits after it, so this line is read
  // first although it was written late.
  writeBlock(id, "Plan", { kind: "h2", sort_key: "a" })
  writeBlock(id, "under it", { parent_id: blocks[1]! })
  writeBlock(id, "elsewhere", { part: "agency", sort_key: "a" })
  const { previews } = await ask("previews", { objectIds: [id, friend.id], max: 3 })
  // A note without lines has an empty list. The link to the foreign note adds no title, the nested
  // line follows its parent, and `Last` falls outside the three lines asked for.
  expect(previews).toEqual({
    [friend.id]: [],
    [id]: [
      { kind: "h2", text: "Plan" },
      { kind: "text", text: "Met Alice" },
      { kind: "text", text: "under it" },
    ],
  })
})

test("a note has content when something is written in its main part", async () => {
  const written = writeNote("Written", ["", "x"])
  const picture = writeNote("Picture", [])
  writeBlock(picture.id, "", { kind: "image" })
  const empty = writeNote("Empty", ["", " "])
  // Neither blank text, a heading nor a line in another part makes a note count as having content,
  // while the image above does so without any text.
  writeBlock(empty.id, "Heading", { kind: "h1" })
  writeBlock(empty.id, "x", { part: "reference" })
  const ids = [written.id, picture.id, empty.id]
  // The note written later comes first, whatever the order of `ids`.
  const expected = [picture.id, written.id]
  expect((await ask("calendar-content", { objectIds: ids })).ids).toEqual(expected)
  expect((await ask("notes-with-content")).objectIds).toEqual(expected)
})

test("notes are related by rare words, links and tags", async () => {
  // With 35 notes, anything that more than 5 of them have is too common to count. The fillers
  // bring the words of this sentence over that bound.
  for (let i = 0; i < 30; i++) writeNote(`Filler ${i}`, ["ordinary everyday sentence"])
  const tags = JSON.stringify({ tags: ["tag-1"] })
  const words = "fermenting sourdough overnight, an ordinary everyday sentence"
  const self = writeNote("Bread", [words], { properties: tags })
  const byWords = writeNote("Oven", ["sourdough needs a fermenting night"])
  const byTag = writeNote("Jam", ["plums"], { properties: tags })
  writeNote("One word", ["sourdough"])
  const day = { class_id: classIds.dailyNote }
  const journal = writeNote("2026-01-01", ["fermenting sourdough"], day)

  const related = (objectId: string) => ask("related", { objectId, limit: 10 })
  const { status, items } = await related(self.id)
  expect(status).toBe("ready")
  // `Oven` shares two rare words, which is just enough, and the tag alone counts as much for
  // `Jam`. `One word` shares one and stays out; the journal shares two, but its class is never
  // suggested. Both sides are sorted because only the set matters here.
  expect(items.map((item: { objectId: string }) => item.objectId).sort()).toEqual(
    [byWords.id, byTag.id].sort(),
  )
  expect(items.find((item: { objectId: string }) => item.objectId === byTag.id).preview).toBe(
    "plums",
  )
  expect(await related(journal.id)).toEqual({ status: "not_applicable", items: [] })
  // `New` and `so` give fewer than five telling words, and there is no link or tag to make up for
  // them.
  expect((await related(writeNote("New", ["so"]).id)).status).toBe("too_short")
})

test("a long note is related to what many of its lines are about, not to a few of their words", async () => {
  for (let i = 0; i < 60; i++) writeNote(`Filler ${i}`, ["ordinary everyday sentence"])
  const self = writeNote("Bread", ["sourdough fermenting overnight with flour and water"])
  const notes = server.store.transaction(() => [
    writeNote("Oven", ["fermenting sourdough"]),
    writeNote("Diary", [
      "sourdough fermenting overnight, flour",
      ...Array<string>(900).fill("day"),
    ]),
    writeNote("Baking", Array<string>(300).fill("fermenting the sourdough")),
  ])
  const { items } = await ask("related", { objectId: self.id, limit: 10 })
  const found = items.map((item: { objectId: string }) => item.objectId)
  // A note has about 20 lines on average. `Diary` is about 46 times as long, so a word in one line
  // weighs 2 / (1 + 46), about 0.04, and four words stay far below the 2 that are needed. `Baking`
  // has both of its words in all 300 lines, which gives each the full weight of 1, together just
  // enough. `Oven` is short, so one line suffices.
  expect(found.sort()).toEqual([notes[0]!.id, notes[2]!.id].sort())
})

test("malformed lines are read for what they say, and spoil no answer", async () => {
  const target = writeNote("Sun", [])
  const { id, blocks } = writeNote("Odd", [
    [{ type: "wikiLink" }, text("Sun one")],
    [{ type: "wikiLink", attrs: { label: "two" } }],
    [{ type: "text", text: 3 }],
    [{ ...text("Sun four"), marks: "bold" }],
    [{ type: "wikiLink", attrs: { id: 5, label: 5 } }],
  ])
  const { previews } = await ask("previews", { objectIds: [id], max: 9 })
  // A link without attributes reads as nothing, a label is enough without an id, and numbers are
  // read as their digits.
  expect(textsOf({ rows: previews[id] })).toEqual(["Sun one", "two", "3", "Sun four", "5"])
  const question = { objectId: target.id, names: ["Sun"], limit: 500 }
  const { rows } = await ask("unlinked-mentions", question)
  // Marks that aren't a list don't hide the text from the search for mentions, so `Sun four`
  // counts like `Sun one`.
  expect(rows.map((row: Row) => row.id).sort()).toEqual([blocks[0], blocks[3]].sort())
})

test("a question about more than a device can show is refused, and a long one lets others through", async () => {
  const names = Array.from({ length: 60_000 }, (_, index) => `name ${index}`)
  const question = { objectId: "", names, limit: 500 }
  // 60,000 entries exceed both the 500 names and the 5000 notes that a question may have. They are
  // refused, not cut to the bound.
  expect((await post("unlinked-mentions", question)).status).toBe(413)
  expect((await post("previews", { objectIds: names, max: 4 })).status).toBe(413)

  const line = "words that hold none of the names ".repeat(100)
  for (let i = 0; i < 40; i++) writeNote(`Long ${i}`, Array<string>(10).fill(line))
  let isDone = false
  const long = ask("unlinked-mentions", { ...question, names: names.slice(0, 500) })
  void long.then(() => (isDone = true))
  // This small request is sent while the long one is at work and has to be answered first. If the
  // search held the thread to its end, `isDone` would already be true.
  await (await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })).json()
  expect(isDone).toBe(false)
  expect((await long).rows).toEqual([])
})

test("a search for endless words takes no longer than another", async () => {
  const words = Array.from({ length: 10_000 }, (_, index) => `w${index}`)
  // A search for any of these words has to go through a long text.
  const text = `${"- ".repeat(60_000)}${words.join(" ")}`
  const note = server.store.transaction(() => writeNote("Words", [text]))
  const timeOf = async (query: string) => {
    const begin = performance.now()
    const answer = await ask("search", { query, limit: 1 })
    expect(answer.rows).toMatchObject([{ object_id: note.id }])
    return performance.now() - begin
  }
  // The text has these words in the opposite order, as it has those of the long query, so neither
  // query is found as a phrase.
  const usual = await timeOf("w1 w0")
  const endless = await timeOf(words.reverse().join(" "))
  // The bound is relative, so the speed of the machine matters less: 5000 times as many words may
  // take at most five times as long.
  expect(endless).toBeLessThan(5 * usual)
})

test("a mention is found behind countless places that a longer name has", async () => {
  const hidden = "Anna Bo ".repeat(20_000)
  // Only the first line has a `bo` outside `Anna Bo`, at its very end. The second has none, so it
  // must give no row even after all its places were tried.
  const note = server.store.transaction(() => writeNote("Names", [`${hidden}and bo`, hidden]))
  const question = { objectId: "", names: ["Bo"], longerNames: ["Anna Bo"], limit: 10 }
  const { rows } = await ask("unlinked-mentions", question)
  expect(rows).toMatchObject([{ object_id: note.id, text: expect.stringMatching(/and bo$/) }])
})

test("mentions in lines as long as books come as far as an answer has room", async () => {
  const book = `the sun ${"and so on ".repeat(150_000)}`
  server.store.transaction(() => writeNote("Books", Array<string>(5).fill(book)))
  const { rows } = await ask("unlinked-mentions", { objectId: "", names: ["Sun"], limit: 500 })
  // Each line has about 1.35 million characters. The limit of 500 would admit all five, so it is
  // the size of the answer that ends the list after two.
  expect(rows).toHaveLength(2)
})

test("a malformed question is refused", async () => {
  expect((await post("search", { query: 1, limit: 24 })).status).toBe(400)
  // Turning this object into text or a number would throw, so it has to be refused by its type
  // before anything converts it.
  const toText = { query: "a", limit: { toString: 1 } }
  expect((await post("search", toText)).status).toBe(400)
  expect((await post("search", { query: "a" })).status).toBe(400)
  expect((await post("previews", { objectIds: "a", max: 4 })).status).toBe(400)
  expect((await post("search", null)).status).toBe(400)
})

test("the first search leaves others their turn, and texts of an account that is away are let go", async () => {
  const { store } = server
  const account = { id: randomUUID(), name: "Cy" }
  // This hides the outer `spaceId` only within the test: `writeBlock` still uses the outer one, so
  // it is the object row that makes these notes Cy's.
  const spaceId = addSpace(account.id)
  const note = (n: number) => writeNote(`Note ${n}`, [], { space_id: spaceId })
  const long = "and so on ".repeat(300)
  const ids = store.transaction(() =>
    Array.from({ length: 100 }, (_, n) => {
      const { id } = note(n)
      for (let line = 0; line < 100; line++) writeBlock(id, `line ${line} ${long}`)
      return id
    }),
  )
  const room = memoryFor.reading.open("")
  const count = (query: string) =>
    readNotes(
      { store, account, takeBreak: createBreaks(), room },
      async reader => (await countHits(reader, query)).length,
    )
  let turns = 0
  // The timer can only fire when the search gives up the thread, so `turns` counts its pauses.
  const timer = setInterval(() => turns++, 0)
  expect(await count("line 7")).toBe(100)
  clearInterval(timer)
  expect(turns).toBeGreaterThan(1)

  // Only `setTimeout` is faked, so everything else that the reads may wait for goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout"] })
  keepTextsFor(store, account)
  // The store isn't told of this change, so only reading the note again can find it.
  store.db.prepare("UPDATE blocks SET content = ? WHERE object_id = ?").run("[]", ids[0])
  vi.advanceTimersByTime(3_600_000)
  // Called again an hour after the first time. Another hour later the count is still 100, so the
  // texts from before the silent change are still held.
  keepTextsFor(store, account)
  vi.advanceTimersByTime(3_600_000)
  expect(await count("line 7")).toBe(100)
  vi.advanceTimersByTime(3_700_000)
  vi.useRealTimers()
  // After more than an hour without another call the notes are read afresh, and the emptied one no
  // longer has a hit.
  expect(await count("line 7")).toBe(99)
})

test("words at the end of a title as long as a page count, also for questions of the same moment", async () => {
  // The title has 15,000 characters before `zebra`, so a search that read only its beginning would
  // miss the word.
  const { id } = writeNote(`${"long ".repeat(3000)}zebra`, ["a giraffe"])
  const questions = ["giraffe", "zebra giraffe", "zebra giraffe", "lion giraffe"]
  // All four are under way together, two of them identical, and each needs its own full answer.
  const answers = await Promise.all(questions.map(query => ask("search-groups", { query })))
  expect(answers.map(({ groups }) => groups.map((group: { object_id: string }) => group.object_id)))
    // The last one has no note with both words.
    .toEqual([[id], [id], [id], []])
})

test("a question that comes with others knows what was written before it", async () => {
  const questions: Promise<number>[] = []
  const askAfter = async (written: number) => {
    const { groups } = await ask("search-groups", { query: "hippo" })
    const { objectIds } = await ask("notes-with-content")
    // Notes written while the question is under way may be counted too, so the result can be above
    // zero. Below zero would mean that an earlier note was missed.
    return Math.min(groups.length, objectIds.length) - written
  }
  for (let written = 1; written <= 20; written++) {
    writeNote(`Note ${written}`, ["a hippo"])
    questions.push(askAfter(written))
    // The pause lets requests go out between the writes, so that questions overlap with later
    // notes.
    await pause(1)
  }
  // The last question comes after all 20 notes and gives exactly 0, so any lower minimum comes
  // from a question that missed a note.
  expect(Math.min(...(await Promise.all(questions)))).toBe(0)
})

test("a note with thousands of empty lines leaves others their turn", async () => {
  const { store } = server
  const account = { id: randomUUID(), name: "Di" }
  const spaceId = addSpace(account.id)
  const { id } = store.transaction(() => {
    const note = writeNote("Empty", [], { space_id: spaceId })
    // No line says anything, so neither the search nor the check for content has a hit to end on.
    for (let line = 0; line < 20_000; line++) writeBlock(note.id, "")
    return note
  })
  const takeBreak = createBreaks(undefined, backgroundStretchMs)
  const source = { store, account, takeBreak, room: memoryFor.reading.open("") }
  let turns = 0
  const timer = setInterval(() => turns++, 0)
  const turnsIn = async (work: Promise<unknown>) => {
    // The work has already begun when it is passed in, but no timer can fire before this line, so
    // the reset loses no turn.
    turns = 0
    await work
    return turns
  }
  const found = await turnsIn(readNotes(source, reader => countHits(reader, "line")))
  const written = await turnsIn(
    readNotes(source, async reader => notesWithContent(reader, await chosenNotes(reader, [id]))),
  )
  clearInterval(timer)
  // The smaller number is checked, so both kinds of reading have to pause, not just one.
  expect(Math.min(found, written)).toBeGreaterThan(1)
})
