/** The steps of undo: how edits become steps, and when steps are lost. */
import { sameValue } from "#shared/lib/sameValue.ts"
import { type Block, type BlockTree, treeKey } from "../blocks/block.ts"
import type { TreePatch } from "../blocks/treeDraft.ts"
import type { OpResult } from "../ops/applyTreeOp.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { captureCaret } from "./outlineHooks.ts"
import type { OutlineChange, OutlineState, ResolvedPane, UndoStep } from "./outlineState.ts"

const undoLimit = 200
/** Typing that goes on within this time stays one step. */
const mergeWindow = 1000

export type Stacks = Pick<OutlineState, "undoStack" | "redoStack">

/** Edits with the same key may become one step: writing in one block or one table cell. */
const mergeKeyOf = (op: TreeOp, tree: string, { focus }: OpResult): string | null => {
  if (op.type === "setContent") return `setContent:${tree}:${op.id}`
  // Text that is typed next belongs to the same step.
  if (op.type === "writeOver" && focus) return `setContent:${tree}:${focus.id}`
  if (op.type === "setTableCell") return `cell:${tree}:${op.id}:${op.row}:${op.column}`
  return null
}

/** The undo and redo stacks after an edit, which joins the newest step or becomes a step of its own. */
export const recordEdit = (
  state: OutlineState,
  op: TreeOp,
  { objectId, part }: Pick<ResolvedPane, "objectId" | "part">,
  result: OpResult,
  now: number,
): Stacks => {
  const key = treeKey(objectId, part)
  if (op.type === "commitTask" || op.type === "describeLink") {
    return joinAnswer(state, op.id, key, result)
  }
  const mergeKey = mergeKeyOf(op, key, result)
  const newest = state.undoStack.at(-1)
  const isBegun = mergeKey !== null && op.type !== "writeOver" && newest?.mergeKey === mergeKey
  if (isBegun && now - newest.time < mergeWindow) {
    const changes = newest.changes.map(change => ({
      key,
      patches: joinPatches(change.patches, result.patches),
      inversePatches: joinPatches(result.inversePatches, change.inversePatches),
    }))
    const entries = changes.every(changesNothing) ? [] : [{ ...newest, changes, time: now }]
    return { undoStack: [...state.undoStack.slice(0, -1), ...entries], ...noRedo }
  }
  const changes = [changeOf(key, result)]
  const before = captureCaret(state)
  return addStep(state, newStep({ objectId, changes, before, mergeKey, time: now }))
}

/**
 * Adds a change that nobody made by hand: a draft becomes a task, or a video gets its title. It is no
 * step of its own, but is undone with the last step that changed the block or left it.
 */
const joinAnswer = (
  { undoStack, redoStack }: Stacks,
  id: string,
  key: string,
  result: OpResult,
): Stacks => {
  const at = undoStack.findLastIndex(step =>
    step.changes.some(
      change =>
        change.key === key &&
        (step.before?.editing?.id === id ||
          change.patches.some(patch => patch.type !== "children" && patch.id === id)),
    ),
  )
  const step = undoStack[at]
  if (!step) return { undoStack, redoStack }
  // The patches aren't folded into one: a later step may bring back the text in between, and
  // `blocksOfLaterWords` has to know it.
  const changes = step.changes.map(change =>
    change.key === key
      ? {
          ...change,
          patches: [...change.patches, ...result.patches],
          inversePatches: [...result.inversePatches, ...change.inversePatches],
        }
      : change,
  )
  return { undoStack: undoStack.with(at, { ...step, changes, mergeKey: null }), redoStack }
}

export const changeOf = (
  key: string,
  { patches, inversePatches }: Omit<OutlineChange, "key">,
): OutlineChange => ({ key, patches, inversePatches })

/** The step with other patches, both ways and in all its outlines. */
export const mapPatches = (
  step: UndoStep,
  map: (patches: readonly TreePatch[], key: string) => readonly TreePatch[],
): UndoStep => ({
  ...step,
  changes: step.changes.map(({ key, patches, inversePatches }) => ({
    key,
    patches: map(patches, key),
    inversePatches: map(inversePatches, key),
  })),
})

export const newStep = (
  step: Pick<UndoStep, "objectId" | "time"> & Partial<UndoStep>,
): UndoStep => ({ changes: [], before: null, after: null, mergeKey: null, ...step })

/** A new step empties the redo stack. Beyond the limit the oldest step falls out. */
export const addStep = (state: Stacks, step: UndoStep): Stacks => ({
  undoStack: [...state.undoStack, step].slice(-undoLimit),
  ...noRedo,
})

/** Makes one step of those above `below`, unless they changed more than the text of one note. */
export const joinStepsAbove = (state: Stacks, below: UndoStep | undefined): Partial<Stacks> => {
  const at = below ? state.undoStack.indexOf(below) + 1 : 0
  const [first, ...others] = state.undoStack.slice(at)
  const isOneNote = (step: UndoStep) => !step.dataChange && step.objectId === first!.objectId
  if (!others.length || (below && at === 0) || ![first!, ...others].every(isOneNote)) return {}
  const changes = new Map<string, OutlineChange>()
  for (const { key, patches, inversePatches } of [first!, ...others].flatMap(one => one.changes)) {
    const known = changes.get(key)
    changes.set(key, {
      key,
      patches: [...(known?.patches ?? []), ...patches],
      inversePatches: [...inversePatches, ...(known?.inversePatches ?? [])],
    })
  }
  const joined = { ...others.at(-1)!, before: first!.before, changes: [...changes.values()] }
  return { undoStack: [...state.undoStack.slice(0, at), joined] }
}

const noRedo = { redoStack: [] } satisfies Partial<OutlineState>

/**
 * Joins two lists of patches. Changes of the same members fold into one, so that an hour of typing in a
 * block weighs no more than a word.
 */
const joinPatches = (
  first: readonly TreePatch[],
  then: readonly TreePatch[],
): readonly TreePatch[] => {
  const byBlock = new Map<string, TreePatch>()
  for (const patch of [...first, ...then]) {
    if (patch.type !== "members") return [...first, ...then]
    const known = byBlock.get(patch.id)
    const members = known?.type === "members" && { ...known.members, ...patch.members }
    byBlock.set(patch.id, members ? { ...patch, members } : patch)
  }
  return [...byBlock.values()]
}

/**
 * Whether the step ends where it began, as when the name of a command was typed and removed.
 * Undoing it would do nothing.
 */
const changesNothing = ({ patches, inversePatches }: OutlineChange): boolean =>
  patches.every((patch, index) => {
    const inverse = inversePatches[index]
    return (
      patch.type === "members" &&
      inverse?.type === "members" &&
      patch.id === inverse.id &&
      sameValue({ ...patch.members, lastUpdated: 0 }, { ...inverse.members, lastUpdated: 0 })
    )
  })

/** The stacks after `change` was made to every block that a step could bring back. */
export const changeInSteps = (
  { undoStack, redoStack, trees }: Stacks & Pick<OutlineState, "trees">,
  change: (block: Block) => Block,
): Stacks => {
  const inPatch = (tree: BlockTree | undefined, patch: TreePatch): TreePatch => {
    if (patch.type === "block")
      return patch.block ? { ...patch, block: change(patch.block) } : patch
    if (patch.type === "children" || !patch.members.content) return patch
    const { members } = patch
    const { content, props } = change({ ...tree?.blocks.get(patch.id), ...members } as Block)
    return { ...patch, members: { ...members, content, ...(members.props && { props }) } }
  }
  const inEntry = (step: UndoStep) =>
    mapPatches(step, (patches, key) => patches.map(patch => inPatch(trees.get(key), patch)))
  return { undoStack: undoStack.map(inEntry), redoStack: redoStack.map(inEntry) }
}

// Steps that are lost, since their outline was replaced from outside

/** The blocks that the step creates or deletes. */
export const comingOrGoing = (step: UndoStep): string[] =>
  step.changes.flatMap(({ patches }) =>
    patches.flatMap(patch => (patch.type === "block" ? patch.id : [])),
  )

/**
 * Adds the steps of other objects that moved the same blocks there or away. If only one of two such
 * steps were lost, the other could double the block or delete it for good.
 */
export const withMovePartners = (
  stack: readonly UndoStep[],
  steps: readonly UndoStep[],
): ReadonlySet<UndoStep> => {
  const found = new Set(steps)
  if (!found.size) return found
  const stepsOfBlock = new Map<string, UndoStep[]>()
  for (const step of stack) {
    for (const id of comingOrGoing(step)) {
      const known = stepsOfBlock.get(id)
      if (known) known.push(step)
      else stepsOfBlock.set(id, [step])
    }
  }
  // The loop also visits the steps that it adds.
  for (const step of found) {
    for (const id of comingOrGoing(step)) {
      for (const other of stepsOfBlock.get(id) ?? []) {
        if (other.objectId !== step.objectId) found.add(other)
      }
    }
  }
  return found
}

const asLost = ({ objectId, time }: UndoStep): UndoStep => newStep({ objectId, time, isLost: true })

const loseIn = (
  stack: readonly UndoStep[],
  objectIds: ReadonlySet<string>,
): readonly UndoStep[] => {
  const own = stack.filter(step => !step.dataChange && objectIds.has(step.objectId))
  const lost = withMovePartners(stack, own)
  if (!lost.size) return stack
  const last = new Map(stack.flatMap(step => (lost.has(step) ? [[step.objectId, step]] : [])))
  return stack.flatMap(step => {
    if (last.get(step.objectId) === step) return asLost(step)
    return lost.has(step) || (step.isLost && last.has(step.objectId)) ? [] : step
  })
}

/**
 * Replaces all steps of these objects by one that is marked as lost: it only tells the user
 * why there is nothing to undo.
 */
export const loseSteps = (state: Stacks, objectIds: Iterable<string>): Stacks => {
  const ids = new Set(objectIds)
  return { undoStack: loseIn(state.undoStack, ids), redoStack: loseIn(state.redoStack, ids) }
}

/** The stacks after the object was removed. */
export const withoutStepsOf = (state: Stacks, objectId: string): Stacks => {
  const { undoStack, redoStack } = loseSteps(state, [objectId])
  const rest = (stack: readonly UndoStep[]) =>
    stack.some(step => step.objectId === objectId)
      ? stack.filter(step => step.objectId !== objectId)
      : stack
  return { undoStack: rest(undoStack), redoStack: rest(redoStack) }
}
