/** Random actions in an outline, by the same functions that the editor and its keys use. */
import type { BlockSpec, BlockTree, ObjectPart } from "#model/blocks/block.ts"
import { treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import {
  contentLength,
  contentPlainText,
  sliceContent,
  textToContent,
} from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { type TableCells, tableCellsOf, tableText } from "#model/kinds/table.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { partPaneKey, type UndoStep } from "#model/store/outlineState.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { pause } from "#shared/lib/pause.ts"
import type { User } from "./user.ts"
import { wordsIn } from "./wordLives.ts"

/**
 * Reads the state at the moment of the call. The steps below call it again after a pause, as a
 * tree or caret taken before may be outdated by then.
 */
const stateOf = ({ data }: User) => data.outlineStore.getState()

/** A block of the shown note, in the notes or another part. */
interface Place {
  readonly objectId: string
  readonly part: ObjectPart
  /**
   * The key of the pane that shows this part. It goes to `dispatch` as the target, and to
   * `setEditing` when the caret is put here.
   */
  readonly pane: string
  /**
   * The tree as it was when the place was chosen. An action that pauses must not take texts from
   * it afterwards.
   */
  readonly tree: BlockTree
  readonly id: string
}

/**
 * Gives at most two outlines of the open note, its notes and its "agency" part. A part is left out
 * while its tree isn't loaded or has no blocks, or while its pane shows another note, so what is
 * picked from the result can be used without further checks.
 */
const shownOutlines = (user: User): Omit<Place, "id">[] => {
  const { objectId, trees, panes } = stateOf(user)
  if (objectId === null) return []
  return (["notes", "agency"] as const).flatMap(part => {
    const pane = partPaneKey("main", part)
    const tree = trees.get(treeKey(objectId, part))
    const isShown = panes.get(pane)?.objectId === objectId
    return tree?.blocks.size && isShown ? [{ objectId, part, pane, tree }] : []
  })
}

/** The block with the caret, or a random one. */
export const placeOf = (user: User, stays = 0.5): Place | null => {
  const { editing } = stateOf(user)
  const outlines = shownOutlines(user)
  if (!outlines.length) return null
  // The caret is looked up by the id of its block, not by its pane. A caret in a block that is in
  // neither outline counts as none.
  const here = outlines.find(({ tree }) => editing && tree.blocks.has(editing.id))
  // With `stays` at 0 the caret has no influence and the place is random, with 0.5 about every
  // second action stays in the line.
  if (editing && here && user.random.next() < stays) return { ...here, id: editing.id }
  const outline = user.random.pick(outlines)
  // The ids are sorted so that the same random number picks the same block, in whatever order the
  // map holds them.
  return { ...outline, id: user.random.pick([...outline.tree.blocks.keys()].sort()) }
}

const caretAt = ({ data }: User, { pane, id }: Place) => data.setEditing({ pane, id, caret: "end" })

/**
 * Tells whether the operation has changed anything. `moveToNote` stops if the cut did nothing, and
 * the other actions hand the answer on to `user.write` or `user.act`.
 */
export const dispatch = (user: User, op: TreeOp, target: string | { readonly objectId: string }) =>
  user.data.dispatchAndFocus(op, undefined, target).changed

// Writing

const withWord = (content: InlineContent, word: string): InlineContent => [
  ...content,
  ...textToContent(` ${word}`),
]

/**
 * Adds a new word at the end of the line with the caret, so "boat" becomes "boat ‹Ada.3›". It
 * looks the line up anew, since the block may have gone during a pause. Without a caret in a shown
 * outline it does nothing, and no word is created.
 */
const typeWord = (user: User) => {
  const { editing } = stateOf(user)
  const place = shownOutlines(user).find(({ tree }) => editing && tree.blocks.has(editing.id))
  const block = editing && place?.tree.blocks.get(editing.id)
  if (!block) return
  const { id, content } = block
  const cells = tableCellsOf(block)
  // The text of a table belongs to its cells, so the word has to go into one of them and not into
  // the content of the block.
  if (cells) return fillCell(user, id, cells, editing.pane)
  user.write("types", word =>
    dispatch(user, { type: "setContent", id, content: withWord(content, word) }, editing.pane),
  )
}

/** Writes on in the line of another tab. */
export const writeOnIn = async (user: User, objectId: string, id: string) => {
  const { objects, trees } = stateOf(user)
  const block = trees.get(objectId)?.blocks.get(id)
  const object = objects.get(objectId)
  // A line that isn't loaded, a table and a note that isn't live are passed over before a word is
  // created.
  if (!block || tableCellsOf(block) || !object || !isLive(object)) return
  user.write("types in the line of the other tab", word =>
    dispatch(
      user,
      { type: "setContent", id, content: withWord(block.content, word) },
      { objectId },
    ),
  )
}

const fillCell = (user: User, id: string, cells: TableCells, pane: string) => {
  const { random } = user
  // The first row gives the number of columns, so the table needs at least one row, and the others
  // must be as wide as the first. With two rows of three cells, the row is 0 or 1 and the column 0
  // to 2.
  const [row, column] = [random.below(cells.length), random.below(cells[0]!.length)]
  user.write("types in a table", word => {
    const content = withWord(cells[row]![column]!, word)
    return dispatch(user, { type: "setTableCell", id, row, column, content }, pane)
  })
  // In about three of ten cases the table also grows, by a row in 0.3 × 0.7 = 21 % of all cases
  // and by a column in 9 %.
  if (random.next() < 0.7) return
  const [axis, index] =
    random.next() < 0.7 ? (["row", row] as const) : (["column", column] as const)
  // The index is that of the cell just filled, so the table grows next to the new word.
  const step = () => dispatch(user, { type: "tableAxis", id, axis, index, remove: false }, pane)
  user.act(`adds a ${axis}`, step, "keepsText")
}

const type = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  caretAt(user, place)
  // One to four words, with up to 150 ms after each. Other devices may change the line in these
  // pauses, which is why `typeWord` reads it again for each word.
  for (let words = 1 + user.random.below(4); words > 0; words--) {
    typeWord(user)
    await pause(user.random.below(150))
  }
}

/** Breaks the line at its end or between two words. */
const breakLine = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const { content } = place.tree.blocks.get(place.id)!
  caretAt(user, place)
  const end = contentLength(content)
  const spaces = [...contentPlainText(content).matchAll(/ /g)].map(({ index }) => index)
  // Breaks at a space in about 30 % of the cases, if there is one. In "one two" the space is at 3,
  // so "one" stays and " two" goes down with its space. Otherwise the second half is empty.
  const at = user.random.next() < 0.3 && spaces.length ? user.random.pick(spaces) : end
  const [before, after] = [sliceContent(content, 0, at), sliceContent(content, at, end)]
  const split: TreeOp = { type: "split", id: place.id, before, after }
  user.act("breaks the line", () => dispatch(user, split, place.pane), "keepsText")
  // Goes to the line in which the split has left the caret, as `typeWord` asks for the caret
  // again.
  typeWord(user)
}

const changeKind = async (user: User) => {
  const place = placeOf(user)
  // A table keeps its kind. For the other lines, null takes the kind away.
  if (!place || place.tree.blocks.get(place.id)!.kind === "table") return
  const kind = user.random.pick([null, "todo", "h2", "quote", "code"] as const)
  const op: TreeOp = { type: "setKind", ids: [place.id], kind }
  // Steps marked "keepsText" only move or reshape text. Those that take words away on purpose,
  // such as `overwrite` and `remove`, are passed without the mark.
  user.act(`makes it ${kind}`, () => dispatch(user, op, place.pane), "keepsText")
}

/** Replaces the whole text of a line. */
const overwrite = async (user: User) => {
  const place = placeOf(user, 0.2)
  if (!place) return
  caretAt(user, place)
  const empty: TreeOp = { type: "setContent", id: place.id, content: [] }
  user.act("deletes the text", () => dispatch(user, empty, place.pane))
  typeWord(user)
}

/**
 * A table of one row with two cells, the second one empty. The content of the block repeats the
 * text of the cells, so both are made from the same array.
 */
const table = (text: string): BlockSpec => {
  const cells = [[textToContent(text), []]]
  return { kind: "table", content: tableText(cells), props: { cells } }
}

const paste = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const { content } = place.tree.blocks.get(place.id)!
  user.write("pastes", word => {
    const below: BlockSpec = { content: textToContent("below") }
    const blocks: BlockSpec[] = [
      { content: textToContent("first") },
      { content: textToContent(word), children: [below] },
      user.random.next() < 0.5 ? table("cell") : { content: textToContent("last") },
    ]
    // Pastes at the end of the line: its whole content stays before the caret and nothing comes
    // after. The new word is in the second block, which has a child, so it arrives in the middle
    // of a nested paste.
    const op: TreeOp = { type: "paste", id: place.id, before: content, after: [], blocks }
    return dispatch(user, op, place.pane)
  })
}

const remove = async (user: User) => {
  const place = placeOf(user, 0)
  // An outline with three blocks or fewer is left alone, so that repeated deletions don't use it
  // up.
  if (!place || place.tree.blocks.size < 4) return
  user.act("deletes blocks", () => dispatch(user, { type: "delete", ids: [place.id] }, place.pane))
}

const joinWithPrevious = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const op: TreeOp = { type: "mergeIntoPrevious", id: place.id }
  user.act("joins the line with the one before", () => dispatch(user, op, place.pane), "keepsText")
}

// Moving

const move = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const ids = [place.id]
  // The target can be the moved block itself or one below it, as nothing here excludes them.
  const targetId = user.random.pick([...place.tree.blocks.keys()].sort())
  const op = user.random.pick<TreeOp>([
    { type: "indent", ids },
    { type: "outdent", ids },
    { type: "moveUp", ids },
    { type: "moveDown", ids },
    { type: "moveBlocks", ids, targetId, place: "before" },
    { type: "moveBlocks", ids, targetId, place: "after" },
    { type: "moveBlocks", ids, targetId, place: "child" },
  ])
  user.act(`moves (${op.type})`, () => dispatch(user, op, place.pane), "keepsText")
}

const openPart = async (user: User) => {
  const { objectId } = stateOf(user)
  if (objectId === null) return
  await user.data.loadPart(objectId, "agency")
  // The user may have gone to another note while the part was loading. Without this check its pane
  // would show a part of the note they left. Once the pane is set, `shownOutlines` offers the part
  // to the other actions.
  if (stateOf(user).objectId !== objectId) return
  user.data.setPane(partPaneKey("main", "agency"), { objectId, scope: null, part: "agency" })
}

const moveToPart = async (user: User) => {
  const place = placeOf(user)
  if (!place || place.tree.blocks.size < 2) return
  const part = place.part === "notes" ? "agency" : "notes"
  const step = () => user.data.moveBlocksToPart(place.pane, [place.id], part)
  user.act("moves to another part", step, "keepsText")
}

/**
 * Copies a block with all below it, in the order of its children. Without ids the copy describes
 * new blocks, with ids it brings the same blocks back.
 */
const specOf = (tree: BlockTree, id: string, withIds: boolean): BlockSpec => {
  const { content, kind, props, collapsed } = tree.blocks.get(id)!
  return {
    ...(withIds && { id }),
    content,
    collapsed,
    ...(kind && { kind }),
    ...(props && { props }),
    children: childrenOf(tree, id).map(child => specOf(tree, child, withIds)),
  }
}

interface Line {
  readonly id: string
  /**
   * The tree from before the cut. `moveToNote` still reads the line from it when the block is
   * already deleted.
   */
  readonly tree: BlockTree
  /** The pane or outline, as for `dispatch`. */
  readonly from: string | { readonly objectId: string }
}

/** Cuts a line and pastes it into another note. */
export const moveToNote = (user: User, { id, tree, from }: Line, objectId: string) => {
  // Any block will do to paste after, so it takes the first in the map. A target that isn't loaded
  // or is empty has none, and then nothing is cut.
  const [afterId] = stateOf(user).trees.get(objectId)?.blocks.keys() ?? []
  if (tree.blocks.size < 2 || !afterId) return
  // One paste in five acts as if another tab made it, and so drops the ids.
  const isElsewhere = user.random.next() < 0.2
  const step = () => {
    if (!dispatch(user, { type: "delete", ids: [id] }, from)) return
    // Cut blocks keep their ids, unless a merged note with the same blocks is still loaded, or
    // another tab pastes them.
    const isNowhere = ![...stateOf(user).trees.values()].some(other => other.blocks.has(id))
    // Whether the id is free can be known only after the cut, as the block was in its old tree
    // until then. An id that is still in a loaded tree must not be used twice.
    const blocks = [specOf(tree, id, isNowhere && !isElsewhere)]
    dispatch(user, { type: "insertAfter", afterId, blocks }, { objectId })
  }
  // Cut and paste are one step for `act`, since the words are in neither note between the two.
  user.act(`cuts blocks and pastes them in ${objectId.slice(0, 8)}`, step, "keepsText")
}

/** Cuts a line with all below it, and pastes it into another note. */
export const cutAndPaste = async (user: User) => {
  const place = placeOf(user, 0)
  const { objects, trees } = stateOf(user)
  // The trees of further parts are stored under keys that name no object, so only live notes other
  // than the current one remain.
  const targets = [...trees.keys()].filter(key => {
    const object = objects.get(key)
    return object && isLive(object) && key !== place?.objectId
  })
  if (!place || !targets.length) return
  moveToNote(user, { ...place, from: place.pane }, user.random.pick(targets.sort()))
}

const fold = async (user: User) => {
  const place = placeOf(user, 0)
  if (!place) return
  // Only blocks with children can be folded. The same step unfolds one that is folded already.
  const parents = [...place.tree.blocks.keys()].filter(id => childrenOf(place.tree, id).length)
  if (!parents.length) return
  const id = user.random.pick(parents.sort())
  const step = () => dispatch(user, { type: "toggleCollapse", id }, place.pane)
  user.act("folds", step, "keepsText")
}

const leave = async (user: User) => user.data.setEditing(null)

// History

/** The notes with their titles and properties, if the step has changed only these. */
const changedRecords = (state: unknown): unknown =>
  isRecord(state) && "records" in state ? state.records : []

/** The words in the definition of a type, if the step has changed one. */
const typeWords = (state: unknown): string[] =>
  isRecord(state) && isRecord(state.definition) ? wordsIn(JSON.stringify(state.definition)) : []

/** A step that waits for a slow one is taken later, when the user may no longer look. */
const takeStep = (user: User, what: string, direction: "undo" | "redo") => {
  // A step taken at once calls `onTaken` while `act` is still running and finds false here. One
  // that had to wait calls it later and finds true.
  let isLate = false
  const onTaken = ({ changes, dataChange }: UndoStep) => {
    // An undo returns to the "undo" side of the change and leaves its "redo" side, and a redo does
    // the reverse. If a type had ‹Ada.1› and a change added ‹Ada.2›, undoing it gives both words
    // as left and the first as back, so only ‹Ada.2› is gone.
    const left = dataChange?.[direction === "undo" ? "redo" : "undo"]
    const back = typeWords(dataChange?.[direction])
    const gone = typeWords(left).filter(word => !back.includes(word))
    user.lives.letGo(gone, `${user.name} ${what} in a type`)
    user.lives.dig(back)
    if (!isLate) return
    // For a late step it isn't worked out which words came and which went. All words in it may
    // therefore be missing from now on, and may also be back.
    const words = wordsIn(JSON.stringify([changes, changedRecords(left)]))
    user.lives.letGo(words, `${user.name} ${what}, late`)
    user.lives.dig(words)
  }
  user.act(what, () => user.data[direction]({ onTaken }), "ownText")
  // Must come after `act` has returned, or a step taken at once would count as late.
  isLate = true
}

const undo = async (user: User) => {
  // One to three steps with less than 50 ms between them, so the next may be asked for while one
  // still waits.
  for (let steps = 1 + user.random.below(3); steps > 0; steps--) {
    takeStep(user, "undoes", "undo")
    await pause(user.random.below(50))
  }
}

const redo = async (user: User) => takeStep(user, "does again", "redo")

const undoOffered = async (user: User) => {
  const { offer } = user
  // Cleared before it runs, so that an offer is used once and a new one that appears meanwhile
  // isn't lost.
  user.offer = null
  user.act("undoes by the message", () => offer?.action?.run(), "ownText")
}

export type UserAction = (user: User) => Promise<unknown>

/** The actions, each with its relative frequency. */
export const writingActions: readonly (readonly [UserAction, number])[] = [
  [type, 30],
  [breakLine, 10],
  [paste, 3],
  [overwrite, 2],
  [remove, 2],
  [joinWithPrevious, 3],
  [changeKind, 2],
  [move, 12],
  [openPart, 2],
  [moveToPart, 2],
  [cutAndPaste, 3],
  [fold, 4],
  [leave, 5],
  [undo, 5],
  [redo, 3],
  [undoOffered, 2],
]
