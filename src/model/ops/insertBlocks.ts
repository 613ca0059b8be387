import type { BlockSpec, CaretFocus } from "../blocks/block.ts"
import { isUnitKind, kindHolds } from "../blocks/blockKinds.ts"
import { emptySpec, isBlankSpecs, sameSpecs, specsFromTree } from "../blocks/blockSpecs.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import {
  addBlock,
  deleteSubtrees,
  insertSpecs,
  type Spot,
  spotAfter,
  spotBelow,
  spotFollowing,
} from "../blocks/treeEditing.ts"
import {
  childrenOf,
  hasChildren,
  isCollapsed,
  lastVisibleDescendant,
  walkBlocks,
} from "../blocks/treeReading.ts"
import { contentLength, isContentEmpty } from "../content/contentText.ts"
import { isTaskLinkBlock } from "../tasks/taskModel.ts"
import { contentForKind, holdsCaret, isEmptyLine, isPlainEmpty, isUnit } from "./blockContent.ts"
import type { OpContext, OpHandlers, TreeOpOf } from "./treeOp.ts"

const rangeOf = (ids: readonly string[]) => ({
  select: { anchor: ids[0]!, head: ids.at(-1)! },
})

const insertAt = (
  tree: TreeDraft,
  now: number,
  specs: readonly BlockSpec[],
  { parentId, index }: Spot,
): string[] => insertSpecs(tree, now, specs, parentId, index)

const insertAfter = (
  tree: TreeDraft,
  id: string,
  specs: readonly BlockSpec[],
  { now, scope }: OpContext,
): string[] =>
  specs.length && tree.blocks.has(id)
    ? insertAt(tree, now, specs, spotFollowing(tree, id, scope))
    : []

/** Tabs hold only their own children, so a line that shows others under it can't become one. */
const cannotHold = (
  tree: TreeDraft,
  id: string,
  { kind }: BlockSpec,
  scope: string | null,
): boolean => kindHolds(kind, "blocks") && (id === scope || hasChildren(tree, id))

/** Inserts blocks at a block, which becomes the first of them when it is an empty line. */
const insertSpecsAt = (
  tree: TreeDraft,
  now: number,
  id: string,
  specs: readonly BlockSpec[],
  place: "replaceEmpty" | "before" | "after",
  scope: string | null,
): string[] => {
  const block = tree.blocks.get(id)
  const [first, ...others] = specs
  if (!block || !first) return []
  const bothHaveChildren = hasChildren(tree, id) && first.children?.length
  const isApart = bothHaveChildren || cannotHold(tree, id, first, scope)
  if (place === "replaceEmpty" && isPlainEmpty(block) && !isApart) {
    const { kind, content, props, collapsed = false, children = [] } = first
    tree.edit(id, { kind: kind || undefined, content, props: props && { ...props } }, now)
    if (children.length) {
      insertSpecs(tree, now, children, id, 0)
      tree.update(id, { collapsed })
    }
    if (!others.length) return [id]
    return [id, ...insertAt(tree, now, others, spotFollowing(tree, id, scope))]
  }
  const spot = spotFollowing(tree, id, scope)
  const isBefore = place === "before" && id !== scope
  return insertAt(tree, now, specs, isBefore ? { ...spot, index: spot.index - 1 } : spot)
}

/**
 * Whether the first pasted block must not merge into the line at the caret: code, pictures, tables and
 * dividers take in no other line, and text beside a task's link would make it a new task.
 */
const startsApart = (
  { before, after, blocks }: TreeOpOf<"paste">,
  kind: string | undefined,
): boolean => {
  const first = blocks[0]!
  if (!kindHolds(first.kind, "text"))
    return !!kind || !isContentEmpty(before) || !isContentEmpty(after)
  const joinsAfter = blocks.length === 1 && !first.children?.length
  return (
    isTaskLinkBlock(first) && (!isContentEmpty(before) || (joinsAfter && !isContentEmpty(after)))
  )
}

/** The empty line below a block, which may have to be made. */
export const emptyLineBelow = (
  tree: TreeDraft,
  id: string,
  { now, scope }: OpContext,
): CaretFocus => {
  const spot = spotBelow(tree, id, scope)
  const next = tree.blocks.get(childrenOf(tree, spot.parentId)[spot.index] ?? "")
  return next && isPlainEmpty(next) ? { id: next.id, at: "start" } : addBlock(tree, now, spot)
}

/** Where the caret goes after an inserted block: to its end, or into an empty line below it. */
const caretBehind = (tree: TreeDraft, id: string, context: OpContext): CaretFocus => {
  const block = tree.blocks.get(id)!
  // The text of a bookmark is the title of the linked page, and nothing to go on writing.
  const isWritten = holdsCaret(block) && block.kind !== "bookmark"
  return isWritten ? { id, at: contentLength(block.content) } : emptyLineBelow(tree, id, context)
}

/** Whole lines stay lines: at the start of a line they come above it, and at its end below. */
const pasteLines = (
  tree: TreeDraft,
  { id, before, after, blocks }: TreeOpOf<"paste">,
  context: OpContext,
): CaretFocus => {
  const { now, scope, titleOf } = context
  const { kind, props } = tree.blocks.get(id)!
  const isInFront = isContentEmpty(before) && id !== scope
  const isReplaced = isInFront && isContentEmpty(after) && !hasChildren(tree, id)
  const { parentId, index } = spotAfter(tree, id)
  const isAbove = isReplaced || (isInFront && !isContentEmpty(after))
  const spot = isAbove ? { parentId, index: index - 1 } : spotBelow(tree, id, scope)
  const [first, ...others] = blocks
  // The first block takes the place of an empty line, and becomes a to-do or list item like that line.
  const takesKind = isReplaced && kind && !first!.kind
  const specs = takesKind ? [{ ...first!, kind, props }, ...others] : blocks
  const moved = insertAt(tree, now, specs, spot)
  if (isReplaced) deleteSubtrees(tree, [id])
  else tree.edit(id, { content: contentForKind(kind, titleOf, before, after) }, now)
  return caretBehind(tree, lastVisibleDescendant(tree, moved.at(-1)!), context)
}

const paste = (tree: TreeDraft, op: TreeOpOf<"paste">, context: OpContext): CaretFocus | null => {
  const { id, before, after } = op
  const { now, scope, titleOf } = context
  const block = tree.blocks.get(id)
  if (!block || !op.blocks.length) return null
  if (isUnit(block)) {
    insertAfter(tree, id, op.blocks, context)
    return null
  }
  const isAtEnd = isContentEmpty(before) || isContentEmpty(after)
  if (op.areLines && isAtEnd) return pasteLines(tree, op, context)
  const isApart = startsApart(op, block.kind) || cannotHold(tree, id, op.blocks[0]!, scope)
  const [first, ...others] = isApart ? [emptySpec, ...op.blocks] : op.blocks
  const showedChildren = hasChildren(tree, id) && !isCollapsed(block)

  const takesKind = isContentEmpty(before) && !block.kind && first!.kind
  const kind = takesKind ? first!.kind : block.kind
  tree.edit(
    id,
    {
      content: contentForKind(kind, titleOf, before, first!.content),
      ...(takesKind && { kind, props: first!.props && { ...first!.props } }),
    },
    now,
  )
  const children = insertSpecs(tree, now, first!.children ?? [], id, 0)
  const staysClosed = kind === "tabs"
  if (id === scope || children.length) tree.update(id, { collapsed: staysClosed })
  const spot =
    showedChildren || id === scope ? { parentId: id, index: children.length } : spotAfter(tree, id)
  const following = insertAt(tree, now, others, spot)

  const lastInserted = following.at(-1) ?? (staysClosed ? undefined : children.at(-1))
  const lastId = lastInserted ? lastVisibleDescendant(tree, lastInserted) : id
  const last = tree.blocks.get(lastId)!
  if (isContentEmpty(after)) return caretBehind(tree, lastId, context)
  if (lastId !== id && (!kindHolds(last.kind, "text") || isTaskLinkBlock(last))) {
    return { ...addBlock(tree, now, spotAfter(tree, lastId), after), at: 0 }
  }
  tree.edit(lastId, { content: contentForKind(last.kind, titleOf, last.content, after) }, now)
  return { id: lastId, at: contentLength(last.content) }
}

/** Replaces the whole outline. */
const refill = (tree: TreeDraft, now: number, specs: readonly BlockSpec[]): boolean => {
  deleteSubtrees(tree, childrenOf(tree, null))
  insertSpecs(tree, now, specs, null, 0)
  return true
}

export const insertBlockOps: OpHandlers<
  | "paste"
  | "insertAfter"
  | "insertMedia"
  | "insertTemplate"
  | "applyTemplate"
  | "swapTemplate"
  | "importBlocks"
> = {
  paste,

  insertAfter: (tree, { afterId, blocks }, context) => {
    const inserted = insertAfter(tree, afterId, blocks, context)
    return inserted.length ? rangeOf(inserted) : null
  },

  insertMedia: (tree, { id, blocks, place, scope, writeOn }, context) => {
    if (!blocks.every(({ kind }) => isUnitKind(kind))) return null
    const shownIn = scope === undefined ? context.scope : scope
    const line = tree.blocks.get(id)
    const staysBelow = writeOn && !place && line && isEmptyLine(line)
    const spot = place ?? (staysBelow ? "before" : "replaceEmpty")
    const inserted = insertSpecsAt(tree, context.now, id, blocks, spot, shownIn)
    if (!inserted.length) return null
    const range = rangeOf(inserted)
    if (!writeOn) return range
    if (staysBelow && id !== shownIn) return { ...range, id, at: "start" }
    // What is written next is no caption. But what was dropped between two lines makes no third one.
    const findLine = place ? caretBehind : emptyLineBelow
    return { ...range, ...findLine(tree, inserted.at(-1)!, { ...context, scope: shownIn }) }
  },

  insertTemplate: (tree, { id, blocks }, context) => {
    const { now, scope } = context
    const inserted = insertSpecsAt(tree, now, id, blocks, "replaceEmpty", scope)
    if (!inserted.length) return null
    // The caret goes to the first line to fill in, else to the end.
    let focus: CaretFocus = { id: inserted.at(-1)!, at: "end" }
    walkBlocks(tree, inserted, visited => {
      const block = tree.blocks.get(visited)!
      focus = isPlainEmpty(block) ? { id: visited, at: "start" } : { id: visited, at: "end" }
      if (focus.at === "start") return "end"
      return isCollapsed(block) ? "past" : "into"
    })
    return focus.at === "start" ? focus : caretBehind(tree, focus.id, context)
  },

  applyTemplate: (tree, { blocks }, { now }) => {
    const [only, ...others] = childrenOf(tree, null).map(id => tree.blocks.get(id)!)
    const isUntouched =
      only &&
      !others.length &&
      !isUnitKind(only.kind) &&
      isContentEmpty(only.content) &&
      !hasChildren(tree, only.id)
    return blocks.length > 0 && !!isUntouched && refill(tree, now, blocks)
  },

  swapTemplate: (tree, { blocks, known }, { now }) => {
    const current = specsFromTree(tree, childrenOf(tree, null))
    if (!blocks.length || sameSpecs(current, blocks)) return false
    const isUnwritten = isBlankSpecs(current) || known.some(specs => sameSpecs(current, specs))
    return isUnwritten && refill(tree, now, blocks)
  },

  importBlocks: (tree, { blocks, parentId = null }, { now }) =>
    (parentId === null || tree.blocks.has(parentId)) &&
    insertSpecs(tree, now, blocks, parentId, childrenOf(tree, parentId).length).length > 0,
}
