/*
 * The tests create notes through the page and follow them along two paths: the record, which shows
 * at once and is written by `createObject`, and the first body, which may come from a template and
 * is written by `seedBody`. Either write can fail by itself, so methods of `dataStore` are
 * replaced to break one and see what remains on the screen. Others check that block ids are the
 * same wherever a body is built, and which side wins when two pages create one object.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskRepeatProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  stateOf,
  topBlocks,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices } = testDevices()

const textsOf = async ({ data }: TestClient, objectId: string) => {
  const { rows } = await data.dataStore.readBlocks({ objectId })
  // Takes the first piece of text of each block, and sorts, so that the order of the rows doesn't
  // matter.
  return rows.map(({ content }) => JSON.parse(content)[0]?.text).sort()
}

/** Shows the empty outline that stands for a note without a body. */
const showPlaceholder = ({ data }: TestClient, objectId: string) => {
  // The fixed id lets a test tell whether the placeholder's block survived or gave way to a new
  // one.
  const placeholder = treeFromSpecs([{ id: "empty", content: [] }], 0)
  data.setTree(objectId, { ...placeholder, isUnwritten: true })
}

test("a new note begins with the template of its class, as every device would build it", async () => {
  const { data } = await openDevice()
  const template = data.newObjectRecord("Idea template", classIds.template, {
    templateFor: classIds.idea,
  })
  await data.persistNewObject(template, [line("Why", line("because")), line("What")])
  // Chosen in the store directly, which is enough for `persistNewObject` to find the template.
  data.defaultTemplates.store.setState({ value: new Map([[classIds.idea, template.id]]) })
  const [first, second] = [1, 2].map(n => data.newObjectRecord(`Idea ${n}`, classIds.idea))
  const tree = await data.persistNewObject(first!)
  const { rows } = await data.dataStore.readBlocks({ objectId: first!.id })
  expect(rows.map(({ id }) => id).sort()).toEqual([...tree.blocks.keys()].sort())
  // The same note id, specs and label give the same block ids. Random ids would leave a note with
  // its template twice when two devices fill it.
  const again = data.firstBody(first!.id, {
    specs: [line("Why", line("because")), line("What")],
    templateLabel: template.id,
  })
  expect([...again.blocks.keys()].sort()).toEqual([...tree.blocks.keys()].sort())
  const other = await data.persistNewObject(second!)
  // The note's id counts as well: two notes from one template must not share a block.
  expect([...other.blocks.keys()].some(id => tree.blocks.has(id))).toBe(false)
})

test("a task of a template is a to-do of its own in each note, unless it still repeats", async () => {
  const { data } = await openDevice()
  const task = (title: string, properties: ObjectProperties = {}) =>
    data.newObjectRecord(title, classIds.task, properties)
  const repeat = { unit: "day", every: 1, basis: "calendar" }
  // Three cases: never repeats, repeats and is open, repeats but is done. The last one counts as
  // ended.
  const [once, daily, ended] = [
    task("Tidy up"),
    task("Stretch", { [taskRepeatProperty.id]: repeat }),
    task("Course", { [taskRepeatProperty.id]: repeat, [taskStatusProperty.id]: ["done"] }),
  ]
  for (const each of [once, daily, ended]) await data.persistNewObject(each)
  const shows = ({ id }: ObjectRecord, ...children: BlockSpec[]): BlockSpec => ({
    kind: "task",
    content: [{ type: "wikiLink", attrs: { id } }],
    children,
  })
  const template = data.newObjectRecord("Day", classIds.template, { templateFor: classIds.idea })
  // The first task sits below another block and has a child of its own, so the change has to reach
  // nested blocks and keep what hangs below them.
  const body = [line("Today", shows(once, line("desk"))), shows(daily), shows(ended)]
  await data.persistNewObject(template, body)
  // Tidy up and Course turn into to-dos that carry the task's title as text, while Stretch remains
  // a link to the one shared task.
  expect(await data.loadTemplateBody(classIds.idea, template.id)).toMatchObject([
    {
      children: [
        { kind: "todo", content: textToContent("Tidy up"), children: [{ content: [{}] }] },
      ],
    },
    { kind: "task", content: [{ attrs: { id: daily.id } }] },
    { kind: "todo", content: textToContent("Course") },
  ])
})

test("a template whose text is not here does not pass for an empty one", async () => {
  const { data } = await openDevice()
  const template = data.newObjectRecord("Idea template", classIds.template, {
    templateFor: classIds.idea,
  })
  await data.persistNewObject(template, [line("Why")])
  data.defaultTemplates.store.setState({ value: new Map([[classIds.idea, template.id]]) })
  // Answers as if the body had not arrived. Without the rejection, the missing text would look
  // like a template with no lines.
  data.dataStore.waitBody = async () => ({ bodyUnknown: true, cached: false })
  await expect(data.loadTemplateBody(classIds.idea, template.id)).rejects.toThrow(
    "templates.notHere",
  )
  const note = data.newObjectRecord("Idea", classIds.idea)
  // The creation goes on without the template: the note exists with an empty body.
  expect((await data.persistNewObject(note)).blocks.size).toBe(0)
  expect(data.outlineStore.getState().objects.has(note.id)).toBe(true)
})

test("a first body takes the place of an empty line, but not of written text", async () => {
  const client = await openDevice()
  const { data } = client
  const body = { specs: [line("from the template")], templateLabel: "copy" }
  // The same steps run twice, and differ in whether something was typed into the placeholder
  // before the body arrives.
  for (const isTyped of [false, true]) {
    const note = data.newObjectRecord(`Note ${isTyped}`, classIds.concept)
    await data.persistNewObject(note)
    data.showInMain(note.id)
    showPlaceholder(client, note.id)
    data.setEditing({ id: "empty", caret: 0 })
    if (isTyped) data.dispatch({ type: "setContent", id: "empty", content: textToContent("mine") })
    // Untyped, the tree of the template replaces the placeholder. Typed, the block "empty" stays
    // and the template is dropped.
    const tree = await data.seedInitialBody(note.id, body)
    await data.flushSaves()
    const { trees, editing } = data.outlineStore.getState()
    const shown = isTyped ? "empty" : [...tree.blocks.keys()][0]
    expect([...trees.get(note.id)!.blocks.keys()]).toEqual([shown])
    // The caret follows to the block that is shown, or else it would point to one that is gone.
    expect(editing?.id).toBe(shown)
    // After the flush the database holds one text as well, not the typed line and the template's
    // together.
    expect(await textsOf(client, note.id)).toEqual([isTyped ? "mine" : "from the template"])
  }
})

test("a note that cannot be written is gone again, with its save shown as failed", async () => {
  const { data } = await openDevice()
  data.dataStore.createObject = async () => {
    throw new Error("disk full")
  }
  const note = data.newObjectRecord("Plan", classIds.concept)
  // The id comes back before the write has failed, so for a moment the note is on the screen and
  // counts as unsaved work.
  expect(data.createInBackground(note)).toBe(note.id)
  expect(data.outlineStore.getState().objects.get(note.id)).toBe(note)
  expect(data.hasUnsavedWork()).toBe(true)
  await waitUntil(() => data.outlineStore.getState().saveState === "error")
  expect(data.outlineStore.getState().objects.has(note.id)).toBe(false)
  expect(data.outlineStore.getState().saveError).toEqual({
    code: "errors.saveObject",
    params: { v0: "disk full" },
  })
  // The failed note has been taken out again, so nothing is left to wait for.
  expect(data.hasUnsavedWork()).toBe(false)
})

test("a note is there without its template when the disk is full by then", async () => {
  const client = await openDevice()
  const { data } = client
  const template = data.newObjectRecord("Idea template", classIds.template, {
    templateFor: classIds.idea,
  })
  await data.persistNewObject(template, [line("Why")])
  data.defaultTemplates.store.setState({ value: new Map([[classIds.idea, template.id]]) })
  // The record is already written when this fails, which is why the note stays, unlike one whose
  // `createObject` fails.
  data.dataStore.seedBody = async () => {
    throw new Error("disk full")
  }
  const note = data.newObjectRecord("Idea", classIds.idea)
  // The promise resolves with an empty tree instead of rejecting, and the failure is told through
  // the save state.
  expect((await data.persistNewObject(note)).blocks.size).toBe(0)
  expect(stateOf(client)).toMatchObject({
    saveState: "error",
    saveError: { code: "errors.saveObject" },
  })
})

test("a link to a note that cannot be written says its name, also after an undo", async () => {
  const client = await openDevice()
  const { data } = client
  // One row of two cells, the second of them empty to take the link.
  const cells = [[textToContent("in a table"), []]]
  const page = await createNote(client, "Page", line("See"), {
    kind: "table",
    content: [],
    props: { cells },
  })
  await openOn([client], page)
  const [text = "", table = ""] = topBlocks(client, page)
  data.dataStore.createObject = async () => {
    throw new Error("disk full")
  }
  // Returns at once, so the link can be written while the creation is still bound to fail.
  const id = data.createInBackground(data.newObjectRecord("Garden", classIds.concept))
  const content = [{ type: "wikiLink" as const, attrs: { id } }]
  const target = { objectId: page }
  const write = (...ops: TreeOp[]) => {
    for (const op of ops) data.dispatch(op, undefined, target)
  }
  // The links go into a text and a table cell, and then both blocks are deleted. When the creation
  // fails, the links are left in the history alone.
  write(
    { type: "setContent", id: text, content },
    { type: "setTableCell", id: table, row: 0, column: 1, content },
    { type: "delete", ids: [text, table] },
  )
  await waitUntil(() => stateOf(client).saveState === "error")
  data.undo()
  // Undo brings the blocks back with the name as text, where a link would lead to a note that
  // doesn't exist.
  expect(linesOf(client, page)).toEqual(["Garden", "in a table\nGarden"])
})

test("of two pages that create the same object one wins, and both show its record", async () => {
  const [a, b] = await openDevices()
  const note = a.data.newObjectRecord("Plan", classIds.concept, { tags: ["t"] })
  await a.data.persistNewObject(note, [line("first")])
  // Waits until the row has reached the second device's database, so that its own creation comes
  // too late.
  await waitUntil(() =>
    b.data.syncDatabase.getOptional("SELECT 1 FROM objects WHERE id = ?", [note.id]),
  )
  const events: string[] = []
  b.data.onAnyEvent(name => events.push(name))
  // The same id but no tags, which makes it visible whose record is shown in the end.
  const late = b.data.newObjectRecord("Plan", classIds.concept, {}, note.id)
  // The late page's body is dropped too, or the note would hold both "first" and "second".
  expect((await b.data.persistNewObject(late, [line("second")])).blocks.size).toBe(0)
  // The loser has created nothing, so it announces no event and doesn't count the note among those
  // created here.
  expect(events).toEqual([])
  expect(b.data.createdHere.has(note.id)).toBe(false)
  expect(b.data.outlineStore.getState().objects.get(note.id)?.properties.tags).toEqual(["t"])
})
