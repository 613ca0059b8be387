import { type Block, type BlockSpec, type BlockTree, emptyTree, treeKey } from "../blocks/block.ts"
import { kindCaps } from "../blocks/blockKinds.ts"
import { blankSpecs, treeFromSpecs } from "../blocks/blockSpecs.ts"
import { TreeDraft } from "../blocks/treeDraft.ts"
import { createBlock, deleteSubtree, placeBlock } from "../blocks/treeEditing.ts"
import { ancestorsOf, childrenOf, descendantIds } from "../blocks/treeReading.ts"
import { collapseSpace } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { AppError } from "../errors/appError.ts"
import { classIds, writingClasses } from "../objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskRelatedProperty,
  taskStatusProperty,
} from "../objects/builtinProperties.ts"
import { defaultPropertyValues } from "../objects/classRegistry.ts"
import { isLive, type ObjectRecord, type StoreSnapshot } from "../objects/objectRecord.ts"
import { partOfBlock } from "../store/outlineState.ts"
import { normalizeTitle } from "../titles/titleKeys.ts"

/** What a block can become, in the order in which the classes are offered. */
export const conversionClasses = writingClasses

export const canBecomeObject = (block: Block | null | undefined): block is Block =>
  !!block && kindCaps(block.kind).toObject

export const canBecomeTask = (block: Block | null | undefined): block is Block =>
  !!block && kindCaps(block.kind).toTask

/** The loaded outline of the object that holds the block. */
export const treeKeyOfBlock = (
  { trees }: Pick<StoreSnapshot, "trees">,
  objectId: string,
  blockId: string,
): string | null => {
  const part = partOfBlock(trees, objectId, blockId)
  return part && treeKey(objectId, part)
}

/** Whether the text holds more than a title can: links, references, line breaks. */
export const keepsFirstBlock = (content: InlineContent): boolean =>
  content.some(
    node =>
      node.type !== "text" ||
      node.text.includes("\n") ||
      node.marks?.some(mark => mark.type === "link"),
  )

/**
 * Takes the block's children away as the notes of its new object, or fills these from the template.
 * Text that is more than a title becomes their first block.
 */
const extractSubtree = (
  tree: TreeDraft,
  now: number,
  blockId: string,
  template: readonly BlockSpec[],
  dropTemplate: boolean,
): BlockTree => {
  const children = childrenOf(tree, blockId)
  const body = new TreeDraft(
    children.length ? emptyTree : treeFromSpecs(template.length ? template : blankSpecs, now),
  )
  for (const id of descendantIds(tree, blockId)) {
    const block = tree.blocks.get(id)!
    const isTop = block.parentId === blockId
    body.blocks.set(id, isTop ? { ...block, parentId: null, lastUpdated: now } : block)
    const below = tree.children.get(id)
    if (below) body.setChildren(id, below)
    tree.blocks.delete(id)
    tree.children.delete(id)
  }
  if (children.length) body.setChildren(null, children)
  tree.children.delete(blockId)

  const content = tree.blocks.get(blockId)?.content ?? []
  if (keepsFirstBlock(content)) {
    if (dropTemplate && !children.length) {
      for (const id of childrenOf(body, null)) deleteSubtree(body, id)
    }
    placeBlock(body, now, createBlock(body, now, content).id, null, 0, true)
  }
  return { blocks: body.blocks.finish(), children: body.children.finish() }
}

const linkTo = (id: string, label?: string): InlineContent => [
  { type: "wikiLink", attrs: label ? { id, label } : { id } },
]

/** The object whose blocks are converted. It may be of any class, but not in the trash. */
const liveSource = ({ objects }: StoreSnapshot, id: string): ObjectRecord => {
  const source = objects.get(id)
  if (!source || !isLive(source)) throw new AppError("convert.invalid")
  return source
}

interface NewObject {
  readonly id: string
  readonly title: string
  readonly classId: string
  /** The text of the link that the block becomes; the title when empty. */
  readonly label?: string
  /** The notes of an object whose block has no children. */
  readonly template: readonly BlockSpec[]
}

/** Turns a block into an object of its own and leaves a link to it. */
export const convertBlockToObject = (
  snapshot: StoreSnapshot,
  sourceId: string,
  blockId: string,
  { id, title, classId, label, template }: NewObject,
  now: number,
): StoreSnapshot => {
  const source = liveSource(snapshot, sourceId)
  const key = treeKeyOfBlock(snapshot, sourceId, blockId) ?? sourceId
  const tree = snapshot.trees.get(key)
  const isPossible =
    canBecomeObject(tree?.blocks.get(blockId)) &&
    (conversionClasses as readonly string[]).includes(classId) &&
    !snapshot.objects.has(id)
  if (!tree || !isPossible) throw new AppError("convert.invalid")
  if (normalizeTitle(title) === "") throw new AppError("errors.emptyTitle")

  const draft = new TreeDraft(tree)
  const body = extractSubtree(draft, now, blockId, template, false)
  draft.update(blockId, { content: linkTo(id, label || title.trim()), lastUpdated: now })
  const object: ObjectRecord = {
    id,
    title: title.trim(),
    objectClassId: classId,
    properties: defaultPropertyValues(classId),
    createdAt: now,
    lastUpdated: now,
  }
  return {
    ...snapshot,
    objects: snapshot.objects.set(id, object).set(sourceId, { ...source, lastUpdated: now }),
    trees: new Map(snapshot.trees).set(key, draft.finish()!.tree).set(id, body),
  }
}

interface NewTask {
  readonly blockId: string
  /** The id of the new task. */
  readonly targetId: string
  readonly title: string
}

/** Turns blocks into tasks, each block then showing its task. `completed` is the time for done ones. */
export const convertBlocksToTasks = (
  snapshot: StoreSnapshot,
  sourceId: string,
  items: readonly NewTask[],
  now: number,
  completed: string,
): StoreSnapshot => {
  const source = liveSource(snapshot, sourceId)
  checkTasks(snapshot, sourceId, items)
  const drafts = new Map<string, TreeDraft>()
  const trees = new Map(snapshot.trees)
  const objects = snapshot.objects.edit()
  for (const [index, { blockId, targetId, title }] of items.entries()) {
    const key = treeKeyOfBlock(snapshot, sourceId, blockId)!
    const draft = drafts.get(key) ?? new TreeDraft(snapshot.trees.get(key)!)
    drafts.set(key, draft)
    const isDone = draft.blocks.get(blockId)?.kind === "done"
    trees.set(targetId, extractSubtree(draft, now, blockId, [], true))
    draft.update(blockId, { kind: "task", content: linkTo(targetId), lastUpdated: now })
    objects.set(targetId, {
      id: targetId,
      title: collapseSpace(title),
      objectClassId: classIds.task,
      properties: {
        ...contextOf(source),
        ...(isDone && {
          [taskStatusProperty.id]: ["done"],
          [taskCompletedProperty.id]: completed,
        }),
      },
      // Lists of tasks are sorted by this time, and keep the order of the lines.
      createdAt: now + index,
      lastUpdated: now,
    })
  }
  for (const [key, draft] of drafts) trees.set(key, draft.finish()!.tree)
  objects.set(sourceId, { ...source, lastUpdated: now })
  return { ...snapshot, objects: objects.finish(), trees }
}

/** A task from the journal is planned for that day; any other belongs to the note it came from. */
const contextOf = ({ id, objectClassId, properties }: ObjectRecord): ObjectRecord["properties"] => {
  if (objectClassId === classIds.dailyNote && typeof properties.date === "string") {
    return { [taskDateProperty.id]: properties.date }
  }
  return objectClassId === classIds.task ? {} : { [taskRelatedProperty.id]: [id] }
}

const checkTasks = (snapshot: StoreSnapshot, sourceId: string, items: readonly NewTask[]): void => {
  if (!items.length) throw new AppError("convert.invalid")
  const titles = new Set<string>()
  const taken = new Set<string>()
  const blockIds = new Set(items.map(({ blockId }) => blockId))
  for (const { blockId, targetId, title } of items) {
    const tree = snapshot.trees.get(treeKeyOfBlock(snapshot, sourceId, blockId) ?? sourceId)
    const isPossible =
      tree &&
      canBecomeTask(tree.blocks.get(blockId)) &&
      !snapshot.objects.has(targetId) &&
      !taken.has(targetId) &&
      !taken.has(blockId) &&
      // A block below another block of the list would move along with it.
      !ancestorsOf(tree, blockId).some(id => blockIds.has(id))
    if (!isPossible) throw new AppError("convert.invalid")
    taken.add(targetId).add(blockId)
    const name = normalizeTitle(title)
    if (name === "") throw new AppError("errors.emptyTitle")
    if (titles.has(name)) throw new AppError("convert.conflict")
    titles.add(name)
  }
}
