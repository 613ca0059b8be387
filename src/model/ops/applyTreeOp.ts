import type { TreeDraft } from "../blocks/treeDraft.ts"
import { blockKindOps } from "./blockKindChanges.ts"
import { foldAndRepairOps } from "./foldAndRepair.ts"
import { insertBlockOps } from "./insertBlocks.ts"
import { mentionOps } from "./linkMentions.ts"
import { mediaEmbedOps } from "./mediaEmbedEdits.ts"
import { outlineMoveOps } from "./outlineMoves.ts"
import { replaceOps } from "./replaceMatches.ts"
import { tabCalloutCodeOps } from "./tabCalloutCodeEdits.ts"
import { tableOps } from "./tableEdits.ts"
import { highlightOps } from "./toggleHighlight.ts"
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
