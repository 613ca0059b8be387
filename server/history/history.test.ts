/*
 * Exercises how past states of notes are recorded, read, restored and pruned. Every test starts
 * with a new store in which device `a` has written the same two notes, so the notes, titles and
 * points of one test are unknown to the next. Edits go in through a device's `sync`. The tests
 * then list the points of a note, rebuild the state after one with `noteAfterPoint`, or write it
 * back with `restoreNote` or `takeConflict`. These work in steps, which `finish` runs to their
 * end. Where age matters, the dates are changed in the tables by SQL.
 */
import Database from "better-sqlite3"
import { afterEach, beforeEach, expect, test } from "vitest"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import {
  openTestStore,
  SimulatedDevice,
  type TestStore,
  textContent,
} from "../../harness/simulatedDevice.ts"
import { finish } from "../fairness/groupCommit.ts"
import { historySchema, upgradeHistory } from "../store/ownTables.ts"
import { conflictsOf } from "../upload/conflicts.ts"
import { deletionDate } from "./deletionDate.ts"
import {
  historyPoints,
  noteAfterPoint,
  pointAt,
  pruneHistory,
  restoreNote,
  takeConflict,
} from "./pastNotes.ts"

let server: TestStore
let a: SimulatedDevice
let b: SimulatedDevice

beforeEach(() => {
  server = openTestStore()
  a = new SimulatedDevice(server, "a")
  // One sync, and so one point that begins the history of "note": its head and four blocks. Later
  // edits by `a` would join this point, so many tests let `b` do the editing.
  a.note("note", "Note", { properties: '{"size":1}' })
    .block("one", "note", "one", { sort_key: "a1" })
    .block("under", "note", "under", { parent_id: "one", sort_key: "a1" })
    .block("two", "note", "two", { sort_key: "a2" })
    .block("three", "note", "three", { sort_key: "a3" })
    .note("other", "Other")
    .sync()
  // Created after the sync, because tests edit these rows with `b` without a download first.
  b = new SimulatedDevice(server, "b")
})

afterEach(() => server.close())

/**
 * Newest first: index 0 is the last change and `at(-1)` the oldest point that is left.
 */
const points = (id = "note") => historyPoints(server.store, id)

/** The texts of a note's live blocks, each with the texts of its parents. */
const outline = (device: SimulatedDevice, objectId: string) =>
  [...(device.rows.get("blocks")?.values() ?? [])]
    .filter(block => block.object_id === objectId)
    .map(({ content, parent_id }) => {
      // Content is a JSON list of text parts, of which the first is enough here. An empty list
      // gives undefined.
      const said = (text: unknown) => JSON.parse(String(text))[0]?.text
      // The parent is looked up among all blocks of the device. If it is gone, the text stands
      // alone, without " > ".
      const parent = parent_id && device.read("blocks", String(parent_id))
      return parent ? `${said(parent.content)} > ${said(content)}` : said(content)
    })
    .sort()

test("a note is restored whole, and what has gone to another note stays there too", () => {
  const [created] = points()
  expect(created).toMatchObject({ kind: "edit", blocks: 4, object: 1 })
  // One change of each sort: a new text, a removed block, an added one, two that move away, and a
  // new head. Being from another device, they form a second point.
  b.type("two", "zwei")
    .remove("blocks", "three")
    .block("new", "note", "new")
    .update("blocks", "one", { object_id: "other" })
    .update("blocks", "under", { object_id: "other" })
    .update("objects", "note", { title: "Notiz", properties: "{}" })
    .sync()
  a.download()
  const original = ["one", "one > under", "three", "two"]
  const past = finish(noteAfterPoint(server.store, "note", created!.id))
  expect([...past.blocks.keys()].sort()).toEqual(["one", "three", "two", "under"])

  // "one" and "under" now belong to the other note, and a block has only one `object_id`. The
  // restored note therefore gets them under other ids, which is why texts are compared below and
  // not ids.
  const restored = finish(restoreNote(server.store, server.account, "note", created!.id))
  expect(restored).toEqual({ titleKept: false })
  a.download()
  expect(outline(a, "note")).toEqual(original)
  expect(outline(a, "other")).toEqual(["one", "one > under"])
  expect(a.read("objects", "note")).toMatchObject({ title: "Note", properties: '{"size":1}' })

  // A restored state can be undone like any edit.
  expect(points().map(({ kind }) => kind)).toEqual(["restore", "edit", "edit"])
  // Index 1 is the edit by `b`, just below the restore. Its state has only "new" and "zwei", since
  // "three" was removed and the other two had moved.
  finish(restoreNote(server.store, server.account, "note", points()[1]!.id))
  expect(outline(a.download(), "note")).toEqual(["new", "zwei"])
})

test("a long note that is restored gets one new version", () => {
  const lines = Array.from({ length: 120 }, (_, index) => `line ${index}`)
  for (const id of lines) a.block(id, "other", "old")
  a.sync()
  b.download()
  for (const id of lines) b.type(id, "new")
  b.sync()
  for (const expected of ["old", "new"]) {
    // Index 1 is a different point each time. First the list is edit, edit, and it means the "old"
    // lines by `a`. Then a restore lies on top, and it means the "new" lines by `b`.
    finish(restoreNote(server.store, server.account, "other", points("other")[1]!.id))
    expect(outline(a.download(), "other")).toEqual(lines.map(() => expected))
  }
  // One "restore" for each run, though 120 lines were written. A second run straight after the
  // first must still not join its point, or the state between them would be lost.
  expect(points("other").map(({ kind }) => kind)).toEqual(["restore", "restore", "edit", "edit"])
})

test.each(["at once", "after a cut"])(
  "a line that goes to another note %s stays in the history of the first",
  way => {
    // The point began long ago, so the next edit begins a new one.
    server.store.db.exec("UPDATE history_points SET started_at = '2001'")
    a.note("day", "Day").block("tom", "day", "call Tom").sync()
    a.type("tom", "call Tom at six").sync()
    if (way === "at once") a.update("blocks", "tom", { object_id: "other" })
    else {
      // The cut has a sync of its own, so the server sees the line deleted before the same id
      // turns up in the other note.
      a.remove("blocks", "tom").sync()
      a.block("tom", "other", "call Tom at six")
    }
    a.sync()
    expect(outline(a, "other")).toEqual(["call Tom at six"])
    // This takes the line out of "other" too. It is then in neither note, and only the history of
    // "day" can bring it back.
    finish(restoreNote(server.store, server.account, "other", points("other").at(-1)!.id))
    // The oldest point of "day" also covers the longer text, typed moments later. Had the loss of
    // the line joined that point as well, the line would be missing from this state.
    finish(restoreNote(server.store, server.account, "day", points("day").at(-1)!.id))
    expect(outline(a.download(), "other")).toEqual([])
    expect(outline(a, "day")).toEqual(["call Tom at six"])
  },
)

const paragraph = "a whole paragraph that took a while to write"

// The last value lists texts that the state before the deletion must still have. Null means that
// the change is too small to begin a new point.
test.each<[string, (device: SimulatedDevice) => void, string[] | null]>([
  ["a line of a new note", device => device.remove("blocks", "first"), ["one", "ten words"]],
  ["lines that came a moment ago", device => device.remove("blocks", "ten"), ["one", "ten words"]],
  ["the text of a line", device => device.type("long", "x"), ["one", "ten words"]],
  [
    "the text of a line, bit by bit,",
    device => {
      // The paragraph has 44 characters, so the first step takes 4 and the others 10 each. Every
      // step is an upload of its own, but the full text must still be found.
      for (const end of [40, 30, 20, 10, 0]) device.type("long", paragraph.slice(0, end)).sync()
    },
    ["one", "ten words"],
  ],
  [
    "a short sentence that had stood for a while",
    device => {
      // Makes the text look old. The sentence is short, and its age is what sets it apart from
      // words that are corrected right after typing.
      device.server.store.db.exec("UPDATE blocks SET updated_at = '2001' WHERE id = 'short'")
      device.download().type("short", "Tuesday")
    },
    ["one", "we meet at noon"],
  ],
  [
    "one word in each of many lines",
    device => {
      // Each line loses a single word, as when "Anna and 3" becomes "Berta and 3". The loss counts
      // for the note as a whole.
      for (let line = 0; line < 20; line++) device.type(`line ${line}`, `Berta and ${line}`)
    },
    ["one", "Anna and 3"],
  ],
  // The history keeps only one state for all of these.
  ["a word within a line", device => device.type("ten", "ten"), null],
  [
    "words at both ends of a line",
    device => device.type("long", "one whole paragraph that took a while to read"),
    null,
  ],
  ["an empty line", device => device.remove("blocks", "empty"), null],
  [
    "the end of a line that is joined to the one above",
    device => device.remove("blocks", "ten").type("first", "oneten words"),
    null,
  ],
])("%s, written and taken away within minutes, can be had back", (_name, takeAway, kept) => {
  a.note("new", "New").block("first", "new", "one").sync()
  a.block("ten", "new", "ten words").block("long", "new", paragraph).block("empty", "new", "")
  a.block("short", "new", "we meet at noon")
  for (let line = 0; line < 20; line++) a.block(`line ${line}`, "new", `Anna and ${line}`)
  a.sync()
  // Both uploads are from one device within minutes, so they share the point that began the note.
  // Such a point stores no earlier rows, and whatever is deleted within it can't be had back.
  expect(points("new")).toHaveLength(1)
  takeAway(a)
  a.sync()
  if (!kept) {
    expect(points("new")).toHaveLength(1)
    return
  }
  // Index 1 is the point that began the note. Its state comes from undoing the newer point, which
  // holds the rows as they were before `takeAway`.
  const { blocks } = finish(noteAfterPoint(server.store, "new", points("new")[1]!.id))
  const texts = [...blocks.values()].map(({ content }) => content)
  expect(texts).toEqual(expect.arrayContaining([...kept, paragraph].map(textContent)))
  // The next deletion belongs to the same point.
  a.remove("blocks", "empty").sync()
  expect(points("new")).toHaveLength(2)
})

test("of three texts that a line had within minutes, each shorter than the last, all can be had back", () => {
  const texts = [
    paragraph,
    "another one that hardly took any time",
    "the third, as short as that one",
  ]
  a.note("new", "New").block("line", "new", texts[0]!).sync()
  // Opens a point for `b` before it touches the line, so the texts below arrive in a point that is
  // already there.
  b.download().block("below", "new", "below").sync()
  // A point keeps only the first earlier state of a row, here the 44 characters by `a`. The second
  // text, with 37, would vanish when the third, with 31, replaces it, unless that begins another
  // point.
  for (const text of texts.slice(1)) b.type("line", text).sync()
  const states = points("new").map(({ id }) => finish(noteAfterPoint(server.store, "new", id)))
  const contents = states.map(({ blocks }) => blocks.get("line")?.content)
  expect(contents).toEqual(expect.arrayContaining(texts.map(textContent)))
})

test("writing in a new table, with a slip and a wider column, stays one point", () => {
  // The words are both in the content and in the cells, while the column widths are only in
  // `props`.
  const write = (cell: string, width: number) => ({
    content: textContent(`Plant ${cell}`),
    props: JSON.stringify({
      cells: [["Plant", cell].map(text => [{ type: "text", text }])],
      colWidths: [width, 1 - width],
    }),
  })
  a.note("new", "New").sync()
  a.block("table", "new", "", { kind: "table", ...write("", 0.5) }).sync()
  // Each step adds or drops a letter or two at the end, as in normal typing, and must not count as
  // a loss.
  for (const cell of ["Tomatoe", "Tomato", "Tomatos", "Tomatoes"]) {
    a.update("blocks", "table", write(cell, 0.5)).sync()
  }
  // A new width changes many digits in the JSON of `props`, but no word that somebody wrote.
  a.update("blocks", "table", write("Tomatoes", 0.4176470588235294)).sync()
  a.update("blocks", "table", write("Tomatoes", 0.3529411764705882)).sync()
  expect(points("new")).toHaveLength(1)
  // Deleting the whole table does lose words, so this begins the second point.
  a.remove("blocks", "table").sync()
  expect(points("new")).toHaveLength(2)
})

test("what a device typed without knowing of the restoring is set aside", () => {
  const [created] = points()
  b.type("two", "zwei").sync()
  // Typed but not uploaded yet. The device still knows only the version before the restoring.
  a.download().type("two", "zwei drei")
  finish(restoreNote(server.store, server.account, "note", created!.id))
  // The restored text is written as another device, so this late edit meets a foreign change and
  // is set aside instead of undoing it.
  expect(a.sync()).toMatchObject([{ status: "conflict" }])
  expect(a.read("blocks", "two")?.content).toBe(textContent("two"))

  const [aside] = conflictsOf(server.store, "note")
  finish(takeConflict(server.store, server.account, aside!))
  expect(a.download().read("blocks", "two")?.content).toBe(textContent("zwei drei"))
  expect([...conflictsOf(server.store, "note")]).toEqual([])
})

test("a title that is taken by now stays as it is", () => {
  const [created] = points()
  b.update("objects", "note", { title: "Free" }).type("two", "zwei").sync()
  // Takes the title that the first note has just given up, so restoring can't give it back.
  b.update("objects", "other", { title: "Note" }).sync()
  expect(finish(restoreNote(server.store, server.account, "note", created!.id))).toEqual({
    titleKept: true,
  })
  a.download()
  expect(a.read("objects", "note")?.title).toBe("Free")
  // Only the title is left out. The text is restored all the same.
  expect(a.read("blocks", "two")?.content).toBe(textContent("two"))
})

test("a version that was set aside brings back a block that is gone by now", () => {
  a.type("under", "a's").sync()
  // `b` hasn't downloaded the edit by `a`, so its text is set aside.
  b.type("under", "b's").sync()
  a.download().remove("blocks", "one").remove("blocks", "under").sync()
  finish(takeConflict(server.store, server.account, [...conflictsOf(server.store, "note")][0]!))
  // "under" returns with the text by `b`, but its former parent "one" stays deleted, so it is
  // listed without one.
  expect(outline(a.download(), "note")).toEqual(["b's", "three", "two"])
})

test("a title that was set aside can only be taken while no other note has it", () => {
  a.update("objects", "note", { title: "One" }).sync()
  b.update("objects", "note", { title: "Two" }).sync()
  a.download().update("objects", "other", { title: "Two" }).sync()
  const titleOf = (id: string) => server.store.readRow("objects", id)?.title
  // Reads the conflict anew on each call. The second call thereby also shows that a failed attempt
  // leaves it in place.
  const take = () => {
    const [aside] = conflictsOf(server.store, "note")
    finish(takeConflict(server.store, server.account, aside!))
  }
  expect(take).toThrow()
  expect(titleOf("note")).toBe("One")
  // Frees the title "Two", after which the same conflict can be taken.
  a.update("objects", "other", { title: "Three" }).sync()
  take()
  expect(titleOf("note")).toBe("Two")
  expect([...conflictsOf(server.store, "note")]).toEqual([])
})

test("of two versions that are taken one after the other the first can be had back", () => {
  const c = new SimulatedDevice(server, "c")
  a.type("two", "a's").sync()
  b.type("two", "b's").sync()
  c.type("two", "c's").sync()
  // Both are written as the same device within moments. In a shared point, the text that was taken
  // first would be stored nowhere.
  for (const conflict of conflictsOf(server.store, "note")) {
    finish(takeConflict(server.store, server.account, conflict))
  }
  const texts = points().map(({ id }) => {
    const { blocks } = finish(noteAfterPoint(server.store, "note", id))
    return blocks.get("two")?.content
  })
  // The original "two" is not among them: `a` replaced it within the point that began the note,
  // which keeps no earlier text.
  expect(new Set(texts)).toEqual(new Set(["a's", "b's", "c's"].map(textContent)))
})

test("history that is too old goes, and the state that it led to stays", () => {
  const { db } = server.store
  const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
  b.type("two", "zwei").sync()
  const day = 86_400_000
  const old = new Date(Date.now() - (historyRetentionDays + 1) * day).toISOString()
  // Dates all points so far one day beyond the limit. The edits that follow get the present time.
  db.prepare("UPDATE history_points SET started_at = ?, ended_at = ?").run(old, old)
  a.download().type("two", "due").sync()
  a.remove("objects", "other").sync()
  expect(points()).toHaveLength(3)

  pruneHistory(server.store, new Date())
  // The newest of the old points stays, because its state is the one from which the recent edit
  // began. The point that created the note is gone.
  expect(points()).toMatchObject([{ blocks: 1 }, { blocks: 1 }])
  const { blocks } = finish(noteAfterPoint(server.store, "note", points()[1]!.id))
  expect(blocks.get("two")?.content).toBe(textContent("zwei"))
  expect(pointAt(server.store, "note", "2001-01-01T00:00:00.000Z")).toBeNull()
  // These belong to the two recent points: "two" before it became "due", and the head of "other"
  // before its removal. The old point that stays needs no rows, since nothing before it can be
  // read any more.
  expect(count("history_rows")).toBe(2)

  // A device that returns late still gets a conflict: the server knows who wrote the line last.
  const late = new SimulatedDevice(server, "late")
  const before = { version: 1, content: textContent("zwei") }
  // A new device starts with the present rows, so its line is set back by hand to a version before
  // the edit by `a`.
  late.rows.get("blocks")!.set("two", { ...late.read("blocks", "two")!, ...before })
  expect(late.type("two", "late").upload()).toMatchObject([{ status: "conflict" }])

  // By this date all points are too old. The deleted note loses its whole history, while the
  // living one keeps its last point.
  pruneHistory(server.store, new Date(Date.now() + (historyRetentionDays + 1) * day))
  expect(points("other")).toEqual([])
  expect(points()).toHaveLength(1)
})

test("a point that a slow clock has dated too early takes no history along", () => {
  b.type("two", "zwei").sync()
  const [last] = points()
  // Only the last point looks old now; the one before it has just ended. If the date of the last
  // were trusted, everything before it would count as older still and go.
  server.store.db.prepare("UPDATE history_points SET ended_at = '2001' WHERE id = ?").run(last!.id)
  pruneHistory(server.store, new Date())
  expect(points()).toHaveLength(2)
})

test("a clock that was ahead stops no new versions, and each can still be found by its time", () => {
  a.type("two", "from the future").sync()
  const future = "2099-01-01T00:00:00.000Z"
  server.store.db
    .prepare("UPDATE history_points SET started_at = ?, ended_at = ?")
    .run(future, future)
  a.type("two", "zwei").sync()
  // The distance to the last point counts in both directions. Otherwise all edits until 2099 would
  // join the point with the wrong date.
  expect(points()).toHaveLength(2)
  // The newer point has the earlier date here, so the search can't rely on dates rising with the
  // ids.
  expect(pointAt(server.store, "note", future)).toBe(points()[1]!.id)
})

test("what is too old is deleted by a date that no clock moves ahead in a moment", () => {
  const { store } = server
  const start = Date.now()
  const [minute, hour, day] = [60_000, 3_600_000, 86_400_000]
  // Days from the start of the test to the date that comes back: 20 means that the clock was
  // followed for 20 days.
  const daysAt = (now: number, uptime: number) =>
    (deletionDate(store, now, uptime).getTime() - start) / day
  // The clock is 4000 days ahead just after the server's start. If that were believed, all history
  // would be too old at once. Zero digits in `toBeCloseTo` allow a difference of less than half a
  // day.
  expect(daysAt(start + 4000 * day, 0)).toBeCloseTo(0, 0)
  expect(daysAt(start + 4000 * day, 10 * minute)).toBeCloseTo(0, 0)
  expect(daysAt(start, 11 * minute)).toBeCloseTo(0, 0)
  // It catches up after a time without a server.
  expect(daysAt(start + 20 * day, 24 * hour)).toBeCloseTo(20, 0)
})

test("a history of the first kind is taken over with who wrote what", () => {
  const db = new Database(":memory:")
  // In this older form each row has a `text_version`, and the points have no counts of what
  // changed. Who wrote a row can only be told from the points that contain it.
  db.exec(`
    CREATE TABLE history_points (id INTEGER PRIMARY KEY, object_id, client_id, kind, started_at, ended_at);
    CREATE TABLE history_rows (
      point_id, row_id, version, text_version, before, PRIMARY KEY (point_id, row_id)
    ) WITHOUT ROWID;
    CREATE INDEX history_rows_row ON history_rows (row_id);
    INSERT INTO history_points VALUES (1, 'o', 'a', 'edit', '1', '1'), (2, 'o', 'b', 'edit', '2', '2'),
      (3, 'o', 'a', 'edit', '3', '3'), (4, 'o', '', 'upkeep', '4', '4');
    INSERT INTO history_rows VALUES (1, 'o', 1, 1, NULL), (1, 'x', 1, 1, NULL), (2, 'x', 2, 2, '{}'),
      (3, 'x', 3, 0, '{}'), (4, 'y', 4, 4, '{}');
  `)
  upgradeHistory(db)
  db.exec(historySchema)
  // A second run finds everything already taken over and must change nothing.
  upgradeHistory(db)
  // The columns are row, last writer and version, the last other writer and version, and the
  // writer of the text. For "x", `a` came last with version 3, but with `text_version` 0, so the
  // text is still by `b` from version 2. "y" was changed by the server alone, so it has no writer
  // and an empty one for its text.
  expect(db.prepare("SELECT * FROM row_writers").raw().all()).toEqual([
    ["o", "a", 1, null, null, "a"],
    ["x", "a", 3, "b", 2, "b"],
    ["y", null, null, null, null, ""],
  ])
  // Point 1 has the rows "o" and "x". "o" is the object itself and counts as its head, "x" as a
  // block.
  const counts = db.prepare("SELECT blocks, object FROM history_points").raw().all()
  expect(counts).toEqual([
    [1, 1],
    [1, 0],
    [1, 0],
    [1, 0],
  ])
})
