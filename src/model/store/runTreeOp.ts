/*
 * Runs one tree operation on a draft and reports what came of it. The caller's tree is the
 * starting point, `applyTreeOp` works on the draft and may answer with a hint for the caret or
 * selection, and the finished draft supplies the new tree and patches. If it has no change to
 * report, the result keeps the tree it was given.
 */
import type { BlockRange, BlockTree, CaretFocus } from "../blocks/block.ts"
import { TreeDraft, type TreePatch } from "../blocks/treeDraft.ts"
import { applyTreeOp } from "../ops/applyTreeOp.ts"
import type { OpContext, TreeOp } from "../ops/treeOp.ts"

/** What one operation did to one outline. */
export interface OpResult {
  /** The very same tree when nothing changed. */
  readonly tree: BlockTree
  /** Told by the patches alone, whatever the operation pointed at. */
  readonly changed: boolean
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
  // The order of the spreads matters: the draft's change must come last to replace the unchanged
  // defaults. A hint survives even without a change.
  return {
    ...unchangedResult(tree),
    focus: pointed && "id" in pointed ? pointed : null,
    select: pointed && "select" in pointed ? pointed.select : null,
    ...changeOf(draft),
  }
}

const changeOf = (draft: TreeDraft): Partial<OpResult> => {
  const change = draft.finish()
  return change ? { ...change, changed: true } : {}
}
