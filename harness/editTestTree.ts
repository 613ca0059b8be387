/*
 * Lets a test run one op handler without the store: the specs become a tree, the handler changes a
 * draft of it, and the finished draft is turned back into specs.
 */
import type { BlockSpec, BlockTree } from "#model/blocks/block.ts"
import { specsFromTree, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { TreeDraft } from "#model/blocks/treeDraft.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import type { OpContext, OpHandler, OpHint, TreeOpOf, TreeOpType } from "#model/ops/treeOp.ts"

/**
 * Applies an edit to a tree. Returns the new tree as specs with ids, or null if nothing has
 * changed.
 */
export const editTestTree = <Type extends TreeOpType>(
  handlers: { readonly [Name in Type]: OpHandler<Name> },
  specs: readonly BlockSpec[],
  op: TreeOpOf<Type>,
  context: Partial<OpContext> = {},
): { blocks: BlockSpec[] | null; hint: OpHint; tree: BlockTree } => {
  const before = treeFromSpecs(specs, 1)
  const draft = new TreeDraft(before)
  // The caller's context is spread last, so a test names only what matters to it.
  const full = { scope: null, now: 2, titleOf: () => undefined, ...context }
  const hint = (handlers[op.type] as OpHandler<Type>)(draft, op, full)
  // Without a finished draft `blocks` is null and `tree` is the one from before.
  const tree = draft.finish()?.tree
  const blocks = tree ? specsFromTree(tree, childrenOf(tree, null), true) : null
  return { blocks, hint, tree: tree ?? before }
}
