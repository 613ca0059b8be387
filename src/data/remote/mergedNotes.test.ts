/*
 * Plays through what happens to a line on the laptop when the phone merges its note into another
 * or moves the line there. The laptop types or changes the line before it has followed, often with
 * its writes held up. In the end both devices must show the same words and the same structure in
 * the target note.
 */
import { expect, test } from "vitest"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevices } = testDevices()

const putCaret = ({ data }: TestClient, objectId: string, id: string) => {
  // The pane has to show the note first, as `typeOn` finds the block through the pane's object.
  data.setPane("main", { objectId, scope: null })
  data.setEditing({ pane: "main", id, caret: "end" })
}

/** Adds a word to the line with the caret, as the editor does. */
const typeOn = (client: TestClient, word: string) => {
  // Needs a caret, and its block must be in the note that the pane shows. The new text is built
  // from the content on this device, so it holds whatever was typed here before.
  const { editing, panes, trees } = stateOf(client)
  const { id, pane } = editing!
  const { content } = trees.get(panes.get(pane)!.objectId)!.blocks.get(id)!
  const op = {
    type: "setContent",
    id,
    content: [...content, ...textToContent(` ${word}`)],
  } as const
  client.data.dispatch(op, undefined, pane)
}

const merge = async ({ data }: TestClient, sourceId: string, targetId: string) => {
  // The merge is given the snapshot of both notes as they are just before it.
  const { snapshot: before } = await data.dataStore.mergeSnapshot({ ids: [sourceId, targetId] })
  const choices = defaultMergeChoices
  await data.dataStore.mergeObjects({ before, sourceId, targetId, choices, branchTitle: "" })
}

const openBoth = async () => {
  const [laptop, phone] = await openDevices()
  const draft = await createNote(phone, "Draft", line("one"), line("two"))
  const plan = await createNote(phone, "Plan", line("three"))
  for (const note of [draft, plan]) await openOn([phone, laptop], note)
  // The line keeps its id when it changes notes, so the tests look for `two` in the plan as well.
  const [, two] = topBlocks(laptop, draft)
  return { laptop, phone, draft, plan, two: two! }
}

test("what is typed before the page has gone to the other note is there, too", async () => {
  const { laptop, phone, draft, plan, two } = await openBoth()
  putCaret(laptop, draft, two)
  typeOn(laptop, "a")
  await settle(laptop)
  await merge(phone, draft, plan)
  await waitUntil(() => !stateOf(laptop).objects.has(draft), "the merge")
  // The words come in three stages: "a" is saved before the merge, "b" is typed after it but
  // before the caret is put into the plan, and "c" is typed there.
  typeOn(laptop, "b")
  putCaret(laptop, plan, two)
  typeOn(laptop, "c")
  for (const device of [laptop, phone]) {
    await waitUntil(() => linesOf(device, plan).some(each => each.endsWith("two a b c")), "all")
  }
})

/** Holds up all writes, like a slow disk, until the returned function is called. */
const holdWrites = ({ data: { dataStore } }: TestClient): (() => void) => {
  // The original is kept, since the replacement still has to call it. All held calls wait for the
  // same promise, so one release lets them go on, and later calls aren't held up.
  const { apply } = dataStore
  let release = () => {}
  const held = new Promise<void>(resolve => {
    release = resolve
  })
  // By now `release` is the real resolver, because a promise runs its callback at once.
  dataStore.apply = async args => {
    await held
    return apply(args)
  }
  return release
}

/** Moves the second line as cutting and pasting does. */
const moveSecondLine = async (phone: TestClient, from: string, to: string) => {
  const ids = [topBlocks(phone, from)[1]!]
  // Copied before the deletion, which takes the line out of this tree. The move then consists of
  // two separate changes, one for each note.
  const blocks = specsFromTree(stateOf(phone).trees.get(from)!, ids, true)
  const afterId = topBlocks(phone, to)[0]!
  phone.data.dispatch({ type: "delete", ids }, undefined, { objectId: from })
  phone.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: to })
}

test.for([
  { how: "merged", take: merge },
  { how: "moved", take: moveSecondLine },
])(
  "a line that is $how elsewhere comes with the words that are yet to be saved",
  async ({ take }) => {
    const { laptop, phone, draft, plan, two } = await openBoth()
    putCaret(laptop, draft, two)
    // Writes must be held before the typing, so that "a" is still unsaved when the line leaves the
    // draft.
    const save = holdWrites(laptop)
    typeOn(laptop, "a")
    // With no caret in it, the line is free to take changes from elsewhere.
    laptop.data.setEditing(null)
    await take(phone, draft, plan)
    await waitUntil(() => stateOf(laptop).trees.get(plan)!.blocks.has(two), "the line")
    putCaret(laptop, plan, two)
    typeOn(laptop, "b")
    // Released only now, so the words typed in the draft and in the plan are both still waiting
    // when the line has already changed notes.
    save()
    await waitUntil(() => linesOf(phone, plan).some(each => each.endsWith("two a b")), "all")
    await settle(laptop)
    expect(linesOf(laptop, plan)).toEqual(linesOf(phone, plan))
    // Nothing was lost, so the user must not be told of anything either.
    expect(laptop.data.noticeStore.getState().items).toEqual([])
  },
)

// `left` lists the draft's lines as they must stand in the plan, below "three" and an empty line.
// Each dash is one level, so the indented case has "two a" one level below "one".
test.for([
  { how: "deleted", type: "delete", left: ["-one"] },
  { how: "joined to the one above", type: "mergeIntoPrevious", left: ["-onetwo a"] },
  { how: "indented", type: "indent", left: ["-one", "--two a"] },
] as const)(
  "a line that is $how before the page has gone to the other note is so there, too",
  async ({ type, left }) => {
    const { laptop, phone, draft, plan, two } = await openBoth()
    putCaret(laptop, draft, two)
    // The page stays in the merged note until its words are saved.
    const save = holdWrites(laptop)
    typeOn(laptop, "a")
    await merge(phone, draft, plan)
    const { readBlocks } = laptop.data.dataStore
    // Asks the laptop's database and not its outline: the merge has arrived there once no row
    // belongs to the draft any more.
    const arrived = async () => (await readBlocks({ objectId: draft })).rows.length === 0
    await waitUntil(arrived, "the merge")
    const op = type === "mergeIntoPrevious" ? { type, id: two } : { type, ids: [two] }
    // The change still names the draft, although the rows in the database already belong to the
    // plan. It has to reach the line in its new note.
    laptop.data.dispatch(op, undefined, { objectId: draft })
    save()
    for (const device of [laptop, phone]) await shows(device, plan, "three", "", ...left)
  },
)
