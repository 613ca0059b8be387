/*
 * Merges one object into another and returns a new snapshot, leaving the given one as it was.
 * `executeMerge` takes a plan from `planMerge`, throws if the plan has undecided conflicts or the
 * heading ids are in use, and only then builds the result. Objects and outlines are rebuilt
 * separately from the same plan: one side combines properties and redirects references, the other
 * moves blocks and rewrites links. Records and blocks that need no change are passed on as they
 * are.
 */
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import {
  type Block,
  type BlockSpec,
  type BlockTree,
  emptyTree,
  extraParts,
  type ObjectPart,
  rootKey,
  treeKey,
} from "../blocks/block.ts"
import { specsFromTree } from "../blocks/blockSpecs.ts"
import { TreeDraft } from "../blocks/treeDraft.ts"
import { createBlock, placeBlock } from "../blocks/treeEditing.ts"
import { childrenOf, saysSomething } from "../blocks/treeReading.ts"
import { textToContent } from "../content/contentText.ts"
import type { WikiLinkNode } from "../content/inlineContent.ts"
import { AppError } from "../errors/appError.ts"
import { replaceLinks } from "../kinds/blockLinks.ts"
import { isLive, type ObjectRecord, type StoreSnapshot } from "../objects/objectRecord.ts"
import { replaceObjectReference } from "../objects/propertyLinks.ts"
import { tagsOf } from "../objects/propertyValues.ts"
import { isUntouchedPart } from "../objects/templateKeys.ts"
import { aliasesOf, isTag } from "../titles/objectNames.ts"
import { normalizeTitle } from "../titles/titleKeys.ts"
import { renamedDescendantsOutside } from "../titles/titleTree.ts"
import { type MergeChoices, type MergePlan, planMerge } from "./mergePlan.ts"

/** What a merge needs besides the user's decisions. */
interface MergeMaterial {
  /**
   * The time given to the target, to renamed tags and to the blocks that are changed.
   */
  readonly now: number
  /** The text of the block that the source's blocks go under. */
  readonly branchTitle: string
  /** The ids of that block in each part: fresh, and all different. */
  readonly headingIds: Readonly<Record<ObjectPart, string>>
  /** The official content of new parts, by part. */
  readonly skeletons: Parameters<typeof isUntouchedPart>[0]
}

/**
 * The snapshot after the source went into the target. Everything is checked first: a merge that
 * fails has changed nothing.
 */
export const executeMerge = (
  snapshot: StoreSnapshot,
  sourceId: string,
  targetId: string,
  choices: MergeChoices,
  material: MergeMaterial,
): StoreSnapshot => {
  const plan = planMerge(snapshot, sourceId, targetId)
  if (!plan) throw new AppError("merge.invalid")
  const isOmitted = omittedAliases(choices)
  // Every open question needs an answer: a clashing alias must be omitted, a conflicting property
  // must have its own key in the choices, and embeds need consent. `Object.hasOwn` keeps inherited
  // names such as "constructor" from passing as an answer.
  const isDecided =
    plan.aliasConflicts.every(({ name }) => isOmitted(name)) &&
    plan.conflicts.every(({ key }) => Object.hasOwn(choices.properties, key)) &&
    (choices.convertEmbeds || !plan.embeds.length)
  if (!isDecided) throw new AppError("merge.resolve")
  const headingIds = Object.values(material.headingIds)
  // Heading ids are compared with the blocks of all trees, since an id already in use would
  // replace that block. This covers the ids of all parts, even those that turn out to need no
  // heading.
  const areFresh =
    headingIds.every(Boolean) &&
    new Set(headingIds).size === headingIds.length &&
    ![...snapshot.trees.values()].some(tree => headingIds.some(id => tree.blocks.has(id)))
  if (!areFresh) throw new AppError("merge.changed")

  return {
    objects: mergedObjects(snapshot, plan, choices, material.now),
    trees: mergedTrees(snapshot, plan, material),
    redirects: (snapshot.redirects ?? PersistentMap.empty<string>()).set(sourceId, targetId),
    favorites: replaced(snapshot.favorites ?? [], sourceId, targetId),
  }
}

const omittedAliases = ({ omitAliases }: MergeChoices) => {
  // Both sides are normalised, so the choice "s2" also omits the alias "S2".
  const omitted = new Set(omitAliases.map(normalizeTitle))
  return (name: string): boolean => omitted.has(normalizeTitle(name))
}

/**
 * Replacing can create doubles, which the set removes while the first place is kept: source,
 * other, target becomes target, other.
 */
const replaced = (ids: readonly string[], old: string, next: string): string[] => [
  ...new Set(ids.map(id => (id === old ? next : id))),
]

// Objects

const mergedObjects = (
  { objects }: StoreSnapshot,
  plan: MergePlan,
  choices: MergeChoices,
  now: number,
): PersistentMap<ObjectRecord> => {
  const { source, target } = plan
  const next = objects.edit()
  // The source goes and the merged target is stored before the loop, so the loop also cleans the
  // references that the target took over.
  next.delete(source.id)
  next.set(target.id, mergedTarget(plan, choices, now))
  for (const object of next.finish().values()) {
    let properties = replaceObjectReference(object, source.id, target.id) ?? object.properties
    if (object.id === target.id) {
      // A value that came from the source may point at the target: this removes links to itself.
      const own = replaceObjectReference({ ...object, properties }, target.id, target.id)
      properties = own ?? properties
    }
    // Tags need their own step, and only when tags are merged: the source's id is then a value in
    // the `tags` of other objects.
    const tags = tagsOf(object)
    if (isTag(target) && tags.includes(source.id)) {
      properties = { ...properties, tags: replaced(tags, source.id, target.id) }
    }
    // The objects that link to the source keep their time of change, since nobody worked on them.
    if (properties !== object.properties) next.set(object.id, { ...object, properties })
  }
  if (isTag(target)) {
    // The renames start from the old objects, where the source still exists, but free names are
    // judged by the merged ones. The record is read from `next` so that references replaced in the
    // loop are kept.
    for (const { id, title } of movedTagTitles(objects, next.finish(), source, target)) {
      next.set(id, { ...next.get(id)!, title, lastUpdated: now })
    }
  }
  return next.finish()
}

const mergedTarget = (plan: MergePlan, choices: MergeChoices, now: number): ObjectRecord => {
  const { source, target } = plan
  const isOmitted = omittedAliases(choices)
  const properties: Record<string, unknown> = { ...plan.properties }
  // The plan holds the target's value for each conflict, so only a choice of "source" changes
  // anything.
  for (const { key, source: theirs } of plan.conflicts) {
    if (choices.properties[key] === "source") properties[key] = theirs
  }
  const aliases = plan.aliases.filter(name => !isOmitted(name))
  // An existing list is overwritten even with an empty one, or omitted aliases would stay. Without
  // a list and without names, no property is added.
  if (aliases.length || properties.aliases) properties.aliases = aliases
  const tags = [...new Set([...tagsOf(target), ...tagsOf(source)])]
  if (!isTag(target) && (tags.length || properties.tags)) properties.tags = tags
  return { ...target, properties, lastUpdated: now }
}

/** The tags below the source that get new titles. A tag keeps its old title when the new one is taken. */
const movedTagTitles = (
  before: StoreSnapshot["objects"],
  merged: StoreSnapshot["objects"],
  source: ObjectRecord,
  target: ObjectRecord,
): { id: string; title: string }[] => {
  const renames = renamedDescendantsOutside(before, source, target)
  const renamed = new Set(renames.map(({ id }) => id))
  const taken = new Set<string>()
  for (const tag of merged.values()) {
    if (!isTag(tag) || !isLive(tag)) continue
    // Titles that are about to change don't block others. Aliases do, even those of renamed tags.
    if (!renamed.has(tag.id)) taken.add(normalizeTitle(tag.title))
    for (const alias of aliasesOf(tag)) taken.add(normalizeTitle(alias))
  }
  return renames.filter(({ id, title }) => {
    const isFree = !taken.has(normalizeTitle(title))
    // The title a tag ends up with, new or old, counts as taken for the renames after it, so two
    // tags can't both move to the same name.
    taken.add(normalizeTitle(isFree ? title : merged.get(id)!.title))
    return isFree
  })
}

// Outlines

const mergedTrees = (
  snapshot: StoreSnapshot,
  { source, target, embeds }: MergePlan,
  { now, branchTitle, headingIds, skeletons }: MergeMaterial,
): Map<string, BlockTree> => {
  const trees = new Map(snapshot.trees)
  const moveUnderHeading = (part: ObjectPart, from: BlockTree): void => {
    // A source without any text adds no heading to the target.
    if (![...from.blocks.values()].some(saysSomething)) return
    const key = treeKey(target.id, part)
    const heading = { id: headingIds[part], content: textToContent(branchTitle) }
    trees.set(key, appendUnder(trees.get(key) ?? emptyTree, from, heading, now))
  }

  moveUnderHeading("notes", trees.get(source.id) ?? emptyTree)
  trees.delete(source.id)
  // Other parts have three outcomes: one that still equals its skeleton is dropped, one that the
  // target lacks moves whole, and one that both have goes under a heading. The skeleton check
  // comes first because its prefilled text would otherwise count as written.
  for (const part of extraParts) {
    const from = trees.get(treeKey(source.id, part))
    if (!from) continue
    trees.delete(treeKey(source.id, part))
    if (isUntouchedPart(skeletons, part, specsFromTree(from, childrenOf(from, null)))) continue
    if (trees.has(treeKey(target.id, part))) moveUnderHeading(part, from)
    else trees.set(treeKey(target.id, part), from)
  }

  const embedIds = new Set(embeds)
  const toTarget = (link: WikiLinkNode) => ({ ...link, attrs: { ...link.attrs, id: target.id } })
  // This runs after the moves, so links inside the moved blocks are redirected as well. Only
  // existing keys are set, which doesn't make the loop visit a tree twice.
  for (const [key, tree] of trees) {
    const blocks = tree.blocks.edit()
    for (const block of tree.blocks.values()) {
      const linked = replaceLinks(block, source.id, toTarget)
      // An embed of the merged note would now show the note within itself.
      const next = embedIds.has(block.id) ? withoutKind(linked) : linked
      // A block without a link to the source, and not among the embeds, keeps its identity and its
      // time of change.
      if (next !== block) blocks.set(block.id, { ...next, lastUpdated: now })
    }
    const next = blocks.finish()
    if (next !== tree.blocks) trees.set(key, { ...tree, blocks: next })
  }
  return trees
}

/**
 * Without kind and props an embed is an ordinary block whose content is still the link.
 */
const withoutKind = ({ kind: _kind, props: _props, ...plain }: Block): Block => plain

/** A tree to whose end a new block was added, with all blocks of another tree below it. */
const appendUnder = (
  tree: BlockTree,
  from: BlockTree,
  heading: Required<Pick<BlockSpec, "id" | "content">>,
  now: number,
): BlockTree => {
  const draft = new TreeDraft(tree)
  const { id } = createBlock(draft, now, heading.content, heading.id)
  // The number of top blocks is the index behind the last one; in an empty tree it is 0.
  placeBlock(draft, now, id, null, childrenOf(draft, null).length)
  // Only top blocks get a new parent and time; deeper ones already name the right parent. The
  // block ids of the two trees must differ, since an equal id would overwrite the target's block.
  for (const block of from.blocks.values()) {
    const isTop = block.parentId === null
    draft.blocks.set(block.id, isTop ? { ...block, parentId: id, lastUpdated: now } : block)
  }
  // The list of top blocks becomes the heading's children, and the other lists keep their keys.
  // This must agree with the parents set above.
  for (const [parent, ids] of from.children)
    draft.setChildren(parent === rootKey ? id : parent, ids)
  return draft.finish()!.tree
}
