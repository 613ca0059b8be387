import { classIds } from "../objects/builtinClasses.ts"
import { derivedFromObjects, groupIn, groupObjects, type Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { isTag, objectsCalled } from "./objectNames.ts"
import { compareNamesZh } from "./titleKeys.ts"
import {
  joinTitlePath,
  splitTitleSegments,
  stepsOfSegments,
  type TitleStep,
  titlePathKey,
  titlePathSteps,
} from "./titlePaths.ts"

export type TitleScope = "tags" | "notes"

export interface TitleTreeNode {
  readonly key: string
  readonly label: string
  readonly path: string
  /** Keys, in the order of the labels. */
  readonly children: readonly string[]
  /** How many objects lie below. */
  readonly count: number
  /** None at the top. */
  readonly parent: string | undefined
  /** The object with exactly this path as its title. */
  readonly objectId: string | undefined
}

/** The paths of all titles that have a parent, by step key. */
export interface TitleTree {
  readonly nodes: ReadonlyMap<string, TitleTreeNode>
}

type Draft = { -readonly [K in keyof TitleTreeNode]: TitleTreeNode[K] } & { children: string[] }

const titleTreeScope = (object: Pick<ObjectRecord, "objectClassId">): TitleScope =>
  isTag(object) ? "tags" : "notes"

interface ObjectPath {
  readonly key: string
  readonly steps: readonly TitleStep[]
  readonly seps: readonly number[]
}

const pathByObject = new WeakMap<ObjectRecord, ObjectPath>()

/** Cached with the record, since many callers ask for it. */
const pathOf = (object: ObjectRecord): ObjectPath => {
  let path = pathByObject.get(object)
  if (!path) {
    const { segments, seps } = splitTitleSegments(object.title)
    const steps = stepsOfSegments(segments)
    path = { key: steps.at(-1)!.key, steps, seps }
    pathByObject.set(object, path)
  }
  return path
}

const isInScope = (object: ObjectRecord, scope: TitleScope): boolean =>
  isLive(object) && object.objectClassId !== classIds.template && titleTreeScope(object) === scope

const inScope = (objects: Iterable<ObjectRecord>, scope: TitleScope): ObjectRecord[] =>
  [...objects].filter(object => isInScope(object, scope))

/** When several objects have the same path, the one that was updated last owns it. */
const ownersByPath = (objects: readonly ObjectRecord[]): Map<string, ObjectRecord> => {
  const owners = new Map<string, ObjectRecord>()
  for (const object of objects) {
    const { key } = pathOf(object)
    const owner = owners.get(key)
    if (!owner || object.lastUpdated > owner.lastUpdated) owners.set(key, object)
  }
  return owners
}

const addSteps = (nodes: Map<string, Draft>, steps: readonly TitleStep[]): void => {
  let above: Draft | undefined
  for (const step of steps) {
    let node = nodes.get(step.key)
    if (!node) {
      const { key, label, path } = step
      // One shape for all nodes; building them by spreading takes three times as long.
      node = { key, label, path, children: [], count: 0, parent: above?.key, objectId: undefined }
      nodes.set(step.key, node)
      above?.children.push(step.key)
    } else if (above && node.parent !== above.key && !above.children.includes(step.key)) {
      // A web address can spell the same path with fewer levels.
      above.children.push(step.key)
    }
    above = node
  }
}

export const buildTitleTree = (
  objects: Iterable<ObjectRecord>,
  scope: TitleScope = "notes",
): TitleTree => {
  const members = inScope(objects, scope)
  const nodes = new Map<string, Draft>()
  for (const object of members) {
    if (!object.title.includes("/")) continue
    const { steps } = pathOf(object)
    if (steps.length > 1) addSteps(nodes, steps)
  }
  // Most libraries have no paths, and comparing the titles of all notes takes long.
  if (nodes.size === 0) return { nodes }
  const owners = ownersByPath(members)
  for (const node of nodes.values()) {
    const owner = owners.get(node.key)
    if (!owner) continue
    // The spelling of the object with this path wins over that in longer paths.
    const { label, path } = pathOf(owner).steps.at(-1)!
    node.objectId = owner.id
    node.label = label
    node.path = path
  }
  // A child's key is longer than its parent's, so children are counted before their parents.
  for (const node of [...nodes.values()].sort((a, b) => b.key.length - a.key.length)) {
    const children = node.children.map(key => nodes.get(key)!)
    node.children = children.sort((a, b) => compareNamesZh(a.label, b.label)).map(({ key }) => key)
    node.count = children.reduce((sum, child) => sum + child.count + (child.objectId ? 1 : 0), 0)
  }
  return { nodes }
}

/**
 * Objects with paths, by the key of each level of their path; all of them also under
 * "". Many libraries have none.
 */
const pathedObjects = groupObjects(object =>
  isLive(object) && object.title.includes("/")
    ? ["", ...pathOf(object).steps.map(({ key }) => key)]
    : [],
)

/** The objects at the path of a title or below it, and those that have the title as another name. */
export const objectsUnderTitle = (objects: Objects, title: string): ReadonlySet<ObjectRecord> =>
  new Set([
    ...objectsCalled(objects, title),
    ...groupIn(pathedObjects(objects), titlePathKey(title)).values(),
  ])

const treeOf = (scope: TitleScope) =>
  derivedFromObjects(
    objects => {
      const pathed = pathedObjects(objects)
      const members = new Set(groupIn(pathed, "").values())
      for (const key of pathed.keys()) {
        for (const owner of objectsCalled(objects, key)) members.add(owner)
      }
      return buildTitleTree(members, scope)
    },
    (old, now, { nodes }) => {
      const [before, after] = [old, now].map(object => {
        if (!object || !isInScope(object, scope)) return null
        const isPart = object.title.includes("/") || nodes.has(titlePathKey(object.title))
        return isPart ? object : null
      })
      if (before?.title !== after?.title) return true
      // When several objects have the same path, the one that was updated last owns it.
      const owner = after && nodes.get(titlePathKey(after.title))?.objectId
      return owner !== undefined && owner !== null && owner !== after?.id
    },
  )

const trees = { notes: treeOf("notes"), tags: treeOf("tags") }

/** The tree of all titles that are paths. It stays the same value until one of them changes. */
export const titleTreeOf = (objects: Objects, scope: TitleScope = "notes"): TitleTree =>
  trees[scope](objects)

export const titleNodeOf = (
  tree: TitleTree,
  object: Pick<ObjectRecord, "title">,
): TitleTreeNode | undefined => tree.nodes.get(titlePathKey(object.title))

/** The levels above a title, each with the object that has it as its title. */
export const titleAncestors = (
  tree: TitleTree,
  title: string,
): { step: TitleStep; objectId?: string }[] =>
  titlePathSteps(title)
    .slice(0, -1)
    .map(step => {
      const objectId = tree.nodes.get(step.key)?.objectId
      return objectId === undefined ? { step } : { step, objectId }
    })

/** The new titles of everything below an object's path, once the object itself gets a new title. */
export const renamedDescendants = (
  objects: Iterable<ObjectRecord>,
  object: ObjectRecord,
  newTitle: string,
): { id: string; title: string }[] => {
  const members = inScope(objects, titleTreeScope(object))
  const owners = ownersByPath(members)
  const old = pathOf(object)
  const title = newTitle.trim()
  if (owners.get(old.key)?.id !== object.id) return []
  if (title === "" || titlePathKey(title) === old.key) return []
  const depth = old.steps.length
  return members.flatMap(other => {
    const { key, steps, seps } = pathOf(other)
    if (steps.length <= depth || other.id === object.id) return []
    if (steps[depth - 1]!.key !== old.key) return []
    if (owners.get(key)?.id !== other.id) return []
    const rest = other.title.slice(seps[depth - 1]! + 1).trimStart()
    return [{ id: other.id, title: joinTitlePath([title, rest]) }]
  })
}

/**
 * The new titles of the objects below the source's title, once the source is merged into the target.
 * Those below the target's title keep theirs.
 */
export const renamedDescendantsOutside = (
  objects: Objects,
  source: ObjectRecord,
  target: ObjectRecord,
): { id: string; title: string }[] => {
  const isBelow = (key: string, above: string) => key === above || key.startsWith(`${above}/`)
  const targetKey = titlePathKey(target.title)
  const staysInside = isBelow(targetKey, titlePathKey(source.title))
  return renamedDescendants(objects.values(), source, target.title).filter(
    ({ id }) =>
      id !== target.id &&
      !(staysInside && isBelow(titlePathKey(objects.get(id)!.title), targetKey)),
  )
}
