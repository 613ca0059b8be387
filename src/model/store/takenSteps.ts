/** How steps of undo are undone and redone, if they still fit. */
import { sameValue } from "#shared/lib/sameValue.ts"
import { type Block, type BlockTree, parseTreeKey } from "../blocks/block.ts"
import { applyTreePatches } from "../blocks/treeDraft.ts"
import { captureCaret } from "./outlineHooks.ts"
import type { OutlineChange, OutlineState, UndoDirection, UndoStep } from "./outlineState.ts"
import { caretBehindChange, caretInSight, restoreCaret } from "./undoCaret.ts"
import { comingOrGoing, mapPatches, type Stacks, withMovePartners } from "./undoSteps.ts"

export const stackOf = (state: Stacks, direction: UndoDirection): readonly UndoStep[] =>
  direction === "undo" ? state.undoStack : state.redoStack

/** Whether an outline that the step has changed isn't there any more. */
export const isGone = (
  { trees }: Pick<OutlineState, "trees">,
  { dataChange, isLost, changes }: UndoStep,
): boolean => !dataChange && (isLost || changes.some(({ key }) => !trees.has(key)))

/**
 * The stacks after a step was undone or redone: `newest`, or one below it. An undone step can only be
 * redone if no edit came in the meantime. `taken` is the step with the states that it really had.
 */
export const afterStep = (
  state: OutlineState,
  step: UndoStep,
  direction: UndoDirection,
  newest: UndoStep | undefined,
  taken = step,
): Stacks => {
  const undoStack = state.undoStack.filter(other => other !== step)
  const redoStack = state.redoStack.filter(other => other !== step)
  if (direction === "undo") {
    if (state.undoStack.at(-1) !== newest) return { undoStack, redoStack }
    const undone = taken.dataChange ? taken : { ...taken, after: captureCaret(state) }
    return { undoStack, redoStack: [...redoStack, undone] }
  }
  // Without a merge key, later typing can't join a step that was redone.
  const redone = taken.dataChange ? taken : { ...taken, mergeKey: null }
  const place = newest ? undoStack.indexOf(newest) + 1 : 0
  return { undoStack: undoStack.toSpliced(place, 0, redone), redoStack }
}

/**
 * The stacks without a step that no longer fits, and without those of the same object right below it
 * that don't fit either: the user is told only once.
 */
export const withoutUnfit = (
  state: OutlineState,
  step: UndoStep,
  direction: UndoDirection,
): Partial<Stacks> => {
  const stack = stackOf(state, direction)
  const unfit = withMovePartners(stack, [step])
  const isUnfit = (other: UndoStep) =>
    unfit.has(other) ||
    (!step.dataChange &&
      !other.dataChange &&
      other.objectId === step.objectId &&
      !fits(state, other, direction))
  const at = stack.indexOf(step)
  const end = stack.findLastIndex((other, index) => index < at && !isUnfit(other)) + 1
  const rest = [...stack.slice(0, end), ...stack.slice(at + 1)].filter(other => !unfit.has(other))
  return direction === "undo" ? { undoStack: rest } : { redoStack: rest }
}

const fits = (state: OutlineState, step: UndoStep, direction: UndoDirection): boolean => {
  if (isGone(state, step)) return false
  try {
    applyPatches(state, step, direction)
    return true
  } catch {
    return false
  }
}

/**
 * Splits a step that is undone below later ones into what still fits and the rest. Only a step that
 * leaves all blocks in their places can be split, block by block.
 */
export const splitByFit = (
  state: OutlineState,
  step: UndoStep,
): Readonly<Record<"fitting" | "rest", UndoStep | null>> => {
  if (fits(state, step, "undo")) return { fitting: step, rest: null }
  const staysInPlace = step.changes.every(({ patches }) =>
    patches.every(({ type }) => type === "members"),
  )
  if (!staysInPlace) return { fitting: null, rest: step }
  const unfit = new Set(
    step.changes.flatMap(change => {
      const tree = state.trees.get(change.key)
      const gone = change.patches.flatMap(patch =>
        patch.type === "members" && !tree?.blocks.has(patch.id) ? patch.id : [],
      )
      return tree ? [...gone, ...blocksOfLaterWords(tree, change)] : gone
    }),
  )
  const half = (isUnfit: boolean): UndoStep | null => {
    const part = mapPatches(step, patches =>
      patches.filter(patch => patch.type === "members" && unfit.has(patch.id) === isUnfit),
    )
    return part.changes.some(({ patches }) => patches.length) ? part : null
  }
  return { fitting: half(false), rest: half(true) }
}

/** The outlines and the caret after an edit was undone or redone. Throws when the edit no longer fits. */
export const applyStep = (
  state: OutlineState,
  step: UndoStep,
  direction: UndoDirection,
): Partial<OutlineState> => {
  const trees = applyPatches(state, step, direction)
  const { before, after, changes } = step
  const shown = { panes: state.panes, trees }
  // A redo leads to where the undo was pressed.
  if (direction === "redo" && after) return { trees, ...restoreCaret(after, shown, changes) }
  const isRestored = direction === "undo" && before
  const next = isRestored ? restoreCaret(before, shown, changes) : caretInSight({ ...state, trees })
  return { trees, ...caretBehindChange(next, state, trees, changes) }
}

const invert = ({ key, patches, inversePatches }: OutlineChange): OutlineChange => ({
  key,
  patches: inversePatches,
  inversePatches: patches,
})

const applyPatches = (
  state: Pick<OutlineState, "trees">,
  step: UndoStep,
  direction: UndoDirection,
): OutlineState["trees"] => {
  const trees = new Map<string, BlockTree>(state.trees)
  for (const change of direction === "undo" ? step.changes.map(invert) : step.changes) {
    const tree = trees.get(change.key)!
    const [changed] = blocksOfLaterWords(tree, change)
    if (changed !== undefined) throw new Error(`block ${changed} was changed since`)
    trees.set(change.key, applyTreePatches(tree, change.patches))
  }
  refuseDoubles(step, trees)
  return trees
}

/**
 * The blocks whose text has since been changed to something that the step doesn't know.
 * Undoing would lose those words.
 */
const blocksOfLaterWords = (
  { blocks }: BlockTree,
  { patches, inversePatches }: OutlineChange,
): string[] => {
  const versions = new Map<string, Partial<Block>[]>()
  for (const patch of [...patches, ...inversePatches]) {
    if (patch.type === "children") continue
    const known = versions.get(patch.id) ?? []
    versions.set(patch.id, known)
    if (patch.type === "members") known.push(patch.members)
    else if (patch.block) known.push({ kind: undefined, props: undefined, ...patch.block } as Block)
  }
  return [...versions].flatMap(([id, known]) => {
    const block = blocks.get(id)
    if (!block) return []
    const isKnown = (name: "content" | "kind" | "props") => {
      const named = known.filter(version => name in version)
      const wordsOf = ({ [name]: value }: Partial<Block>) =>
        name === "props" ? (value as Block["props"])?.cells : value
      return !named.length || named.some(each => sameValue(wordsOf(each), wordsOf(block)))
    }
    return isKnown("content") && isKnown("kind") && isKnown("props") ? [] : id
  })
}

/**
 * Throws when a block that the step brings back is in another object by now: it may have
 * moved there without a step.
 */
const refuseDoubles = (step: UndoStep, trees: OutlineState["trees"]): void => {
  const isOwn = ([key]: readonly [string, BlockTree]) =>
    parseTreeKey(key).objectId === step.objectId
  const own = [...trees].filter(isOwn)
  const here = new Set(
    comingOrGoing(step).filter(id => own.some(([, tree]) => tree.blocks.has(id))),
  )
  if (!here.size) return
  for (const other of trees) {
    if (isOwn(other)) continue
    const { blocks } = other[1]
    // Both the step and the outline may have thousands of blocks, so the shorter list is searched.
    const double =
      blocks.size < here.size
        ? [...blocks.keys()].find(id => here.has(id))
        : [...here].find(id => blocks.has(id))
    if (double) throw new Error(`block ${double} is in another object by now`)
  }
}
