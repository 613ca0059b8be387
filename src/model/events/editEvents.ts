import type { BlockTree } from "../blocks/block.ts"
import { contentPlainText, isContentEmpty } from "../content/contentText.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { type EventName, type EventPayloads, emitEvent } from "./eventsBus.ts"

type EditEvent = {
  [Name in EventName]: { readonly name: Name; readonly payload: EventPayloads[Name] }
}["block.edited" | "block.indented"]

/** A written block whose `block.edited` waits until the caret leaves it. */
interface DeferredEdit {
  readonly objectId: string
  readonly treeKey: string
  readonly blockId: string
}

let deferred: DeferredEdit | null = null

/** The events of an operation that changed a tree, and the block whose event waits, if any. */
export const opEvents = (
  op: TreeOp,
  oldTree: BlockTree,
  newTree: BlockTree,
  objectId: string,
): { events: readonly EditEvent[]; dirty: string | null } => {
  if (op.type === "indent") {
    const payload = { objectId, count: op.ids.length }
    return { events: [{ name: "block.indented", payload }], dirty: null }
  }
  if (op.type !== "setContent" && op.type !== "paste") return { events: [], dirty: null }
  const before = oldTree.blocks.get(op.id)?.content
  const after = newTree.blocks.get(op.id)?.content
  if (!before || !after || before === after) return { events: [], dirty: null }
  // The first words in an empty block count at once; what follows waits for the caret to leave.
  if (!isContentEmpty(before) || isContentEmpty(after)) return { events: [], dirty: op.id }
  return { events: [blockEdited(newTree, objectId, op.id)], dirty: null }
}

/**
 * Raises the events that `opEvents` has found. Call it after `setState`, so that all
 * subscribers know the change.
 */
export const raiseEditEvents = (
  { events, dirty }: ReturnType<typeof opEvents>,
  objectId: string,
  treeKey: string,
): void => {
  for (const event of events) {
    if (event.name === "block.edited" && event.payload.blockId === deferred?.blockId) {
      deferred = null
    }
    emitEvent(event.name, event.payload)
  }
  if (dirty) deferred = { objectId, treeKey, blockId: dirty }
}

interface CaretState {
  readonly editing: { readonly id: string } | null
  readonly trees: ReadonlyMap<string, BlockTree>
}

interface CaretStore {
  readonly subscribe: (listener: (state: CaretState, previous: CaretState) => void) => unknown
}

let watching = false

/** Raises the waiting event when the caret leaves its block. A second call does nothing. */
export const watchBlockLeave = (store: CaretStore): void => {
  if (watching) return
  watching = true
  store.subscribe((state, previous) => {
    const caretBlock = state.editing?.id
    if (!deferred || caretBlock === previous.editing?.id || caretBlock === deferred.blockId) return
    const { objectId, treeKey, blockId } = deferred
    deferred = null
    const tree = state.trees.get(treeKey)
    if (!tree?.blocks.has(blockId)) return
    const event = blockEdited(tree, objectId, blockId)
    emitEvent(event.name, event.payload)
  })
}

const blockEdited = (tree: BlockTree, objectId: string, blockId: string) => {
  const section = sectionOf(tree, blockId)
  const nonEmpty = !isContentEmpty(tree.blocks.get(blockId)?.content ?? [])
  return {
    name: "block.edited" as const,
    payload: { objectId, blockId, nonEmpty, ...(section && { section }) },
  }
}

type Section = NonNullable<EventPayloads["block.edited"]["section"]>

const sections: ReadonlyMap<string, Section> = new Map([
  ["why", "why"],
  ["what", "what"],
  ["how", "how"],
  ["how good", "howGood"],
])

/** The section of a note that the nearest heading above a block names. */
const sectionOf = (tree: BlockTree, blockId: string): Section | undefined => {
  const seen = new Set<string>()
  let id = tree.blocks.get(blockId)?.parentId
  while (id && !seen.has(id)) {
    seen.add(id)
    const block = tree.blocks.get(id)
    if (!block) return undefined
    if (/^h[1-4]$/.test(block.kind ?? "")) {
      const words = contentPlainText(block.content)
        .toLowerCase()
        .replace(/[^a-z]+/g, " ")
      return sections.get(words.trim())
    }
    id = block.parentId
  }
  return undefined
}
