/*
 * Carries out the edits that write, split, join and move text between blocks, along with those
 * that leave a media block, append a line or commit a draft task. Each handler reads the blocks it
 * needs from the draft, returns null or false before changing anything if the operation does not
 * apply, and otherwise edits the draft and mostly returns where the caret goes. Typed text for an
 * existing block passes through contentForKind with that block's kind. `scope` is the block the
 * view is zoomed into: it stays in place, and new lines go below it rather than beside it.
 */
import type { CaretFocus } from "../blocks/block.ts"
import { isUnitKind, kindCaps, kindHolds } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import {
  addBlock,
  deleteSubtree,
  deleteSubtrees,
  detachBlocks,
  expand,
  placeBlocks,
  spotAfter,
  spotBelow,
} from "../blocks/treeEditing.ts"
import {
  childrenOf,
  hasChildren,
  indexInParent,
  isInScope,
  previousVisibleBlock,
  topLevelBlocks,
} from "../blocks/treeReading.ts"
import {
  contentLength,
  contentPlainText,
  isContentEmpty,
  linesToContent,
  sliceContent,
} from "../content/contentText.ts"
import { isDraftTaskBlock } from "../tasks/taskModel.ts"
import { contentForKind, holdsCaret, isPlainEmpty, isUnit } from "./blockContent.ts"
import { outdentOne } from "./outlineMoves.ts"
import type { OpContext, OpHandlers, TreeOpOf } from "./treeOp.ts"

/**
 * Leaves the block untouched and puts the caret in a new line. Enter on such a block also ends
 * here through split, which then ignores the text before and after the caret.
 */
const leaveMedia = (tree: TreeDraft, id: string, { now, scope }: OpContext) =>
  isUnitKind(tree.blocks.get(id)?.kind) ? addBlock(tree, now, spotBelow(tree, id, scope)) : null

/** The nearest block above that takes the caret. */
const lineAbove = (tree: TreeDraft, id: string, scope: string | null): string | null => {
  // The scope is tested once, on the line found: if that line lies outside, the answer is null.
  let above = previousVisibleBlock(tree, id)
  while (above && !holdsCaret(tree.blocks.get(above)!)) above = previousVisibleBlock(tree, above)
  return above && isInScope(tree, scope, above) ? above : null
}

/**
 * Writes a text over blocks. The first line takes it and keeps its kind; children that
 * were not selected move up.
 */
const writeOver = (
  tree: TreeDraft,
  { ids, content }: TreeOpOf<"writeOver">,
  context: OpContext,
): CaretFocus | null => {
  const { now, scope, titleOf } = context
  // Tabs and ids without a block are passed over. If nothing else was selected, the operation is
  // refused.
  const blocks = ids.filter(id => tree.blocks.has(id) && tree.blocks.get(id)!.kind !== "tab")
  const [first, ...others] = blocks
  if (!first) return null
  const block = tree.blocks.get(first)!
  const takesText = holdsCaret(block) && !isUnit(block)
  const { parentId } = block
  const spot =
    first === scope
      ? spotBelow(tree, first, scope)
      : { parentId, index: indexInParent(tree, first) }
  // If the first block cannot take the text, a new line goes in at its index and the block itself
  // is deleted below. The zoomed block is never deleted, so there the new line goes below it.
  const written = takesText ? first : addBlock(tree, now, spot, content).id
  if (takesText) {
    tree.edit(first, { content: contentForKind(block.kind, titleOf, content) }, now)
  }
  const leaving = takesText || first === scope ? others : blocks
  const isMeant = new Set(blocks)
  // Goes from last to first so that rescued children climb out of all the selected levels. With a
  // > b > c and only c unselected, c moves from b to a and then out of a. In forward order a would
  // have nothing to rescue, and c would land in it just before it is deleted.
  for (const id of leaving.toReversed()) {
    const { kind, collapsed } = tree.blocks.get(id)!
    const under = childrenOf(tree, id).filter(child => !isMeant.has(child))
    // Children of a collapsed block are hidden and go with it, as do those of a block whose kind
    // holds blocks.
    if (collapsed || kindHolds(kind, "blocks") || !under.length) continue
    detachBlocks(tree, under)
    const { parentId: above, index } = spotAfter(tree, id)
    placeBlocks(tree, now, under, above, index)
  }
  deleteSubtrees(tree, topLevelBlocks(tree, leaving))
  return { id: written, at: contentLength(content) }
}

export const writeAndSplitOps: OpHandlers<
  | "split"
  | "mergeIntoPrevious"
  | "setContent"
  | "moveText"
  | "writeOver"
  | "leaveMedia"
  | "appendBlock"
  | "commitTask"
> = {
  // The cases return one by one and their order counts: media, the zoomed block, an empty line
  // with a kind, an empty nested line, the caret at the start, and last the plain cut in two.
  split: (tree, { id, before, after, bulletAsPlain }, context) => {
    const { now, scope, titleOf } = context
    const block = tree.blocks.get(id)
    if (!block) return null
    if (isUnitKind(block.kind)) return leaveMedia(tree, id, context)
    const kept = { content: contentForKind(block.kind, titleOf, before) }
    // A sibling of the zoomed block would be out of view, so the rest of the text becomes a line
    // below it.
    if (id === scope) {
      tree.edit(id, kept, now)
      return addBlock(tree, now, spotBelow(tree, id, scope), after)
    }
    const atStart = isContentEmpty(before)
    // The cases below leave the text as it is, so text that was selected is deleted here.
    if (atStart && contentLength(after) < contentLength(block.content)) {
      tree.edit(id, { content: contentForKind(block.kind, titleOf, after) }, now)
    }
    const isEmpty = atStart && isContentEmpty(after)
    const { enterNext } = kindCaps(block.kind)
    // Enter on an empty list item first drops its kind, and the next Enter outdents it. An empty
    // bullet with bulletAsPlain skips the first step. Unlike the edits around it, update is given
    // no time.
    if (isEmpty && enterNext && !(block.kind === "bullet" && bulletAsPlain)) {
      tree.update(id, { kind: undefined })
      return { id, at: "start" }
    }
    const { parentId } = block
    // Outdenting a direct child of the scope would move it out of view, so such a line gets a new
    // one below it instead.
    if (isEmpty && parentId !== null && parentId !== scope && !hasChildren(tree, id)) {
      outdentOne(tree, now, id)
      return { id, at: "start" }
    }
    // The new empty line takes this block's index and pushes it down, so the text keeps its id and
    // its children.
    if (atStart && !isEmpty) {
      addBlock(tree, now, { parentId, index: indexInParent(tree, id) })
      return { id, at: "start" }
    }
    tree.edit(id, kept, now)
    return addBlock(tree, now, spotBelow(tree, id, scope), after, enterNext)
  },

  // Backspace at the start of a line: its text goes to the end of the visible block above, and its
  // children move along. The target keeps its kind.
  mergeIntoPrevious: (tree, { id }, { now, scope, titleOf }) => {
    const block = tree.blocks.get(id)
    const targetId = previousVisibleBlock(tree, id)
    if (!block || id === scope || !targetId || !isInScope(tree, scope, targetId)) return null
    const target = tree.blocks.get(targetId)!
    const moving = childrenOf(tree, id)
    if (kindHolds(target.kind, "nothing")) {
      // Joining would delete the divider, and its children with it.
      if (hasChildren(tree, targetId)) return null
      // An empty plain line below a divider goes itself, with the caret moving to the nearest line
      // above. In other cases, or with no such line in scope, the divider goes.
      const above = isPlainEmpty(block) && !moving.length && lineAbove(tree, targetId, scope)
      deleteSubtree(tree, above ? id : targetId)
      return above ? { id: above, at: "end" } : { id, at: "start" }
    }
    if (isUnit(target) || isUnit(block)) return null
    const addsNothing = !target.kind || target.kind === block.kind
    const isEmptyLine = isContentEmpty(target.content) && !hasChildren(tree, targetId)
    if (addsNothing && isEmptyLine && !isContentEmpty(block.content)) {
      // The empty line goes rather than the written one, so that references to the written one hold.
      deleteSubtree(tree, targetId)
      return { id, at: "start" }
    }

    const joined =
      kindHolds(block.kind, "code") && !kindHolds(target.kind, "code")
        ? linesToContent(contentPlainText(block.content))
        : block.content
    tree.edit(
      targetId,
      { content: contentForKind(target.kind, titleOf, target.content, joined) },
      now,
    )
    // The children of a first child take its place under the parent. All others go to the end.
    const index = block.parentId === targetId ? indexInParent(tree, id) : null
    // The children must be detached first, since deleteSubtree would take them along. The index
    // was read while the block was still in its parent's list; the length below is read after it
    // has left.
    detachBlocks(tree, moving)
    deleteSubtree(tree, id)
    placeBlocks(tree, now, moving, targetId, index ?? childrenOf(tree, targetId).length)
    // A collapsed target would hide the children that just moved in.
    if (moving.length) expand(tree, targetId)
    // The caret lands on the seam: joining "bar" to "foo" puts it at 3.
    return { id: targetId, at: contentLength(target.content) }
  },

  setContent: (tree, { id, content }, { now, titleOf }) => {
    const block = tree.blocks.get(id)
    // The text of a table follows from its cells, so writing it directly would part the two.
    if (!block || kindHolds(block.kind, "cells", "preview")) return false
    tree.edit(id, { content: contentForKind(block.kind, titleOf, content) }, now)
    return true
  },

  // Moving 2 to 4 of "abcdef" to position 1 of "xy" leaves "abef" and gives "xcdy"; with `copies`
  // the source stays whole. Both results are built from content read at the start, so within one
  // block the second edit would overwrite the first, and that case is refused.
  moveText: (tree, { id, from, to, targetId, at, copies }, { now, titleOf }) => {
    const source = tree.blocks.get(id)
    const target = tree.blocks.get(targetId)
    if (!source || !target || id === targetId || !holdsCaret(source) || !holdsCaret(target))
      return null
    const rest = [[0, from] as const, [to, Number.POSITIVE_INFINITY] as const].map(range =>
      sliceContent(source.content, ...range),
    )
    const text = sliceContent(source.content, from, to)
    const isCode = kindHolds(source.kind, "code") && !kindHolds(target.kind, "code")
    const moved = isCode ? linesToContent(contentPlainText(text)) : text
    if (!copies) tree.edit(id, { content: contentForKind(source.kind, titleOf, ...rest) }, now)
    const before = sliceContent(target.content, 0, at)
    const after = sliceContent(target.content, at, Number.POSITIVE_INFINITY)
    tree.edit(
      targetId,
      { content: contentForKind(target.kind, titleOf, before, moved, after) },
      now,
    )
    return true
  },

  writeOver,

  leaveMedia: (tree, { id }, context) => leaveMedia(tree, id, context),

  appendBlock: (tree, _op, { now, scope }) => {
    // If the zoomed block is gone, the line goes to the end of the top level.
    const parentId = scope !== null && tree.blocks.has(scope) ? scope : null
    if (parentId) expand(tree, parentId)
    return addBlock(tree, now, { parentId, index: childrenOf(tree, parentId).length })
  },

  commitTask: (tree, { id, objectId }, { now }) => {
    const block = tree.blocks.get(id)
    // Replaces the typed title with a link to the object. Only a draft qualifies, so a second
    // commit cannot overwrite a link that is already there.
    if (!block || !isDraftTaskBlock(block)) return false
    return tree.edit(id, { content: [{ type: "wikiLink", attrs: { id: objectId } }] }, now)
  },
}
