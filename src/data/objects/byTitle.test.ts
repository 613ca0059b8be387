/*
 * Each test opens a device of its own from the harness and calls the title functions on `data`,
 * which share one set of titles: a name made early in a test is found by the calls after it. The
 * order of the calls therefore matters, and so does the choice of titles that are still free. The
 * checks look at the answer itself, at the loaded record or, for the first blocks, at the rows of
 * the database.
 */
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

test("a task takes no name that something has, and keeps the text that it was made from", async () => {
  const { data } = await openDevice()
  const note = data.newObjectRecord("Read", classIds.concept, { aliases: ["Reading list"] })
  await data.persistNewObject(note)
  // A blank title normalizes to nothing, so `titleConflict` answers null, which still counts as a
  // conflict and stops the creation.
  expect(await data.createTitled(" ", classIds.task)).toEqual({ conflict: null })
  // One matches the title apart from case, the other an alias apart from case and a doubled space.
  for (const title of ["read", "reading  list"]) {
    expect((await data.createTitled(title, classIds.task)).conflict?.id).toBe(note.id)
  }
  const specs = [{ content: textToContent("https://example.org/spec") }]
  const { made } = await data.createTitled("Read the spec", classIds.task, {}, { specs })
  const { rows } = await data.dataStore.readBlocks({ objectId: made!.id })
  expect(rows.map(({ content }) => JSON.parse(content))).toEqual([specs[0]!.content])
})

test("a name leads to a note, a day, a period or a new note", async () => {
  const { data } = await openDevice()
  const id = data.resolveOrCreateId("Plan")
  const classOf = (title: string, classId?: string) => {
    const found = data.resolveOrCreateId(title, classId)
    return data.outlineStore.getState().objects.get(found)?.objectClassId
  }
  expect(data.resolveOrCreateId(" plan ")).toBe(id)
  // Phones type curly quotation marks, and keyboards straight ones.
  const list = data.resolveOrCreateId("Ann’s list")
  expect(data.resolveOrCreateId("ann's list")).toBe(list)
  expect(data.resolveOrCreateId("Anns list")).not.toBe(list)
  expect(classOf("2024-05-01")).toBe(classIds.dailyNote)
  expect(classOf("w2409")).toBe(classIds.period)
  expect(classOf("2024")).toBe(classIds.concept)
  // 2025, since 2024 now belongs to a concept note, and `resolveOrCreateId` would find that one
  // first.
  expect(classOf("2025", classIds.period)).toBe(classIds.period)
  const quarter = await data.findOrCreateTitled("q2402", classIds.period)
  expect(quarter).toMatchObject({ title: "Q2402", properties: { period: "Q2402" } })
  // A day wins over the class that was asked for, and the spaces around it are trimmed.
  const day = await data.findOrCreateTitled(" 2024-05-02 ", classIds.book)
  expect(day).toMatchObject({
    objectClassId: classIds.dailyNote,
    properties: { date: "2024-05-02" },
  })
  await expect(data.findOrCreateTitled("Trip", classIds.dailyNote)).rejects.toMatchObject({
    issue: { code: "errors.notDay" },
  })
  // A note called Plan exists, but for a period the search by title is skipped, so `ensureDated`
  // gets the title and rejects it.
  await expect(data.findOrCreateTitled("Plan", classIds.period)).rejects.toMatchObject({
    issue: { code: "errors.notPeriod" },
  })
})

test("a name means what is called exactly so, case and quotation marks aside, or a new note", async () => {
  const { data } = await openDevice()
  const [dad] = ["Dad’s “IP”", "TCP/IP", "Standup/2026-12-24", "Call mum/dad"].map(title =>
    data.resolveOrCreateId(title),
  )
  expect(data.findNote('dad\'s "ip"')?.id).toBe(dad)
  // A part within quotation marks, before them or after a slash doesn't count as the name.
  expect(["IP", "Dad", "2026-12-24"].map(data.findNote)).toEqual([undefined, undefined, undefined])
  const day = data.loadedObject(data.resolveOrCreateId("2026-12-24"))
  expect(day).toMatchObject({ title: "2026-12-24", objectClassId: classIds.dailyNote })
})

test("an article has one object, with a title of its own", async () => {
  const { data } = await openDevice()
  await data.loadSpaceId()
  await data.persistNewObject(data.newObjectRecord("On notes", classIds.concept))
  const article = { articleId: "abc", title: "On notes" }
  // Both calls start before either has written, and must still end with one object.
  const [first, second] = await Promise.all([
    data.ensureZevrinObject(article),
    data.ensureZevrinObject(article),
  ])
  expect(first.id).toBe(second.id)
  expect(first).toMatchObject({ title: "On notes (2)", objectClassId: classIds.article })
})
