import {
  type BlockRange,
  type BlockTree,
  type CaretFocus,
  isValueTooLong,
} from "../blocks/block.ts"
import { TreeDraft, type TreePatch } from "../blocks/treeDraft.ts"
import { blockKindOps } from "./blockKindChanges.ts"
import { foldAndRepairOps } from "./foldAndRepair.ts"
import { insertBlockOps } from "./insertBlocks.ts"
import { mediaEmbedOps } from "./mediaEmbedEdits.ts"
import { outlineMoveOps } from "./outlineMoves.ts"
import { tabCalloutCodeOps } from "./tabCalloutCodeEdits.ts"
import { tableOps } from "./tableEdits.ts"
import { highlightOps, mentionOps, replaceOps } from "./textEdits.ts"
import type { OpContext, OpHandler, OpHandlers, OpHint, TreeOp, TreeOpType } from "./treeOp.ts"
import { writeAndSplitOps } from "./writeAndSplit.ts"

const handlers: OpHandlers<TreeOpType> = {
  ...writeAndSplitOps,
  ...outlineMoveOps,
  ...insertBlockOps,
  ...blockKindOps,
  ...foldAndRepairOps,
  ...tableOps,
  ...tabCalloutCodeOps,
  ...mediaEmbedOps,
  ...highlightOps,
  ...replaceOps,
  ...mentionOps,
}

/** Runs one edit on a draft. The answer says where the caret goes, not whether anything changed. */
export const applyTreeOp = (tree: TreeDraft, op: TreeOp, context: OpContext): OpHint =>
  (handlers[op.type] as OpHandler<TreeOpType>)(tree, op as never, context)

/** The effect of one operation on one outline. */
export interface OpResult {
  /** The very same tree when nothing changed. */
  readonly tree: BlockTree
  /** Whether there are any patches. An operation may also only move the caret. */
  readonly changed: boolean
  /** The edit was refused: a block's text would have become too long to store. */
  readonly isTooLong?: true
  readonly focus: CaretFocus | null
  readonly select: BlockRange | null
  readonly patches: readonly TreePatch[]
  readonly inversePatches: readonly TreePatch[]
}

export const unchangedResult = (tree: BlockTree): OpResult => ({
  tree,
  changed: false,
  focus: null,
  select: null,
  patches: [],
  inversePatches: [],
})

export const runTreeOp = (
  tree: BlockTree,
  op: TreeOp,
  now: number,
  scope: string | null,
  titleOf: OpContext["titleOf"] = () => undefined,
): OpResult => {
  const draft = new TreeDraft(tree)
  const hint = applyTreeOp(draft, op, { scope, now, titleOf })
  const pointed = typeof hint === "object" ? hint : null
  const change = draft.finish()
  if (change?.patches.some(isTooLong)) return { ...unchangedResult(tree), isTooLong: true }
  return {
    ...unchangedResult(tree),
    focus: pointed && "id" in pointed ? { id: pointed.id, at: pointed.at } : null,
    select: pointed && "select" in pointed ? pointed.select : null,
    ...(change && { ...change, changed: true }),
  }
}

const isTooLong = (patch: TreePatch): boolean => {
  if (patch.type === "children") return false
  const { content, props } = (patch.type === "block" ? patch.block : patch.members) ?? {}
  return [content, props].some(value => value && isValueTooLong(JSON.stringify(value)))
}
