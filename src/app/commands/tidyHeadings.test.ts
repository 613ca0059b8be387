/*
 * Runs `tidyHeadings` against the real outline store, with a toaster that only collects its
 * messages. Each test starts from a note in two parts, whose headings are h1 and h3, and from an
 * empty undo stack. Undoing goes through the action of a collected message, as a user would do it.
 */
import { beforeEach, expect, test } from "vitest"
import { treeKey } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import { specsFromTree, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { setToaster, type Toast } from "#shared/lib/toasts.ts"
import { tidyHeadings } from "./tidyHeadings.ts"

const note = (id: string, values: Partial<ObjectRecord> = {}): ObjectRecord => ({
  ...{ id, title: id, objectClassId: classIds.concept, properties: {} },
  createdAt: 0,
  lastUpdated: 0,
  ...values,
})

const toasts: Toast[] = []

const section = (kind: BlockKind) =>
  treeFromSpecs([{ kind, content: textToContent("Section"), children: [{ content: [] }] }], 0)

beforeEach(() => {
  // Emptied in place, because the toaster and the tests share this one array.
  toasts.length = 0
  setToaster({ show: toast => toasts.push(toast), dismiss: () => {} })
  const objects = [
    note("note"),
    note("trashed", { deletedAt: 1 }),
    note("day", { objectClassId: classIds.dailyNote }),
    note("text", { properties: { layout: "document" } }),
  ]
  outlineStore.setState({
    objects: PersistentMap.from(objects.map(object => [object.id, object])),
    trees: new Map([
      ["note", section("h1")],
      [treeKey("note", "agency"), section("h3")],
    ]),
    panes: PersistentMap.from([["main", { objectId: "note", scope: null }]]),
    undoStack: [],
  })
})

/**
 * The kind of the first top-level block in each tree, in the order of the map: the note's main
 * tree, then its "agency" part.
 */
const kinds = () =>
  [...outlineStore.getState().trees.values()].map(
    tree => specsFromTree(tree, childrenOf(tree, null))[0]?.kind,
  )

test("all parts are tidied in one step, which the message takes back, and nothing that came after", () => {
  tidyHeadings("note")
  expect(kinds()).toEqual(["h2", "h2"])
  toasts[0]!.action!.run()
  expect(kinds()).toEqual(["h1", "h3"])

  tidyHeadings("note")
  const [id] = childrenOf(outlineStore.getState().trees.get("note")!, null)
  dispatch({ type: "setContent", id: id!, content: textToContent("Later") })
  // Runs the undo of the second message after a later edit: the levels go back to h1 and h3, but
  // the text "Later" stays.
  toasts[1]!.action!.run()
  expect(kinds()).toEqual(["h1", "h3"])
  const { blocks } = outlineStore.getState().trees.get("note")!
  expect(blocks.get(id!)!.content).toEqual(textToContent("Later"))
  // The levels are untidy again after that undo, so the first call changes them and sends the
  // third message. The second call finds nothing to do, and its message, the fourth, offers no
  // undo.
  tidyHeadings("note")
  tidyHeadings("note")
  expect(toasts[3]!.action).toBeUndefined()
})

// In order: no id, an id without an object, a deleted note, a daily note, and a note laid out as a
// document. Each ends in one message and no undo step.
test.each([undefined, "nowhere", "trashed", "day", "text"])("nothing is done to %s", id => {
  tidyHeadings(id)
  expect(outlineStore.getState().undoStack).toEqual([])
  expect(toasts).toHaveLength(1)
})
