/** Which notes use which tags: as a whole, or somewhere in their text. */
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { isTag, nameKeysOf } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { buildTitleTree, titleNodeOf } from "#model/titles/titleTree.ts"

type Objects = ReadonlyMap<string, ObjectRecord>

/** How many blocks of a note name a tag. */
export interface TagRefRow {
  readonly target_id: string
  readonly object_id: string
  readonly n: number
}

interface TagUse {
  readonly whole: Set<string>
  /** By note: the number of its blocks. */
  readonly inline: Map<string, number>
}

export type TagUsage = ReadonlyMap<string, TagUse>

const counts = (object: ObjectRecord | undefined): object is ObjectRecord =>
  object !== undefined && isLive(object) && !isBlockTemplate(object)

export const tagUsage = (objects: Objects, rows: readonly TagRefRow[] = []): TagUsage => {
  const uses = new Map<string, TagUse>()
  const entryOf = (tagId: string): TagUse => {
    const use = uses.get(tagId) ?? { whole: new Set(), inline: new Map() }
    uses.set(tagId, use)
    return use
  }
  const isTagId = (id: string) => objects.get(id)?.objectClassId === classIds.tag
  for (const note of objects.values()) {
    if (!counts(note)) continue
    if (isTag(note)) entryOf(note.id)
    else for (const id of tagsOf(note)) if (isTagId(id)) entryOf(id).whole.add(note.id)
  }
  for (const { target_id: tagId, object_id: noteId, n } of rows) {
    if (tagId === noteId || !isTagId(tagId) || !counts(objects.get(noteId))) continue
    const { inline } = entryOf(tagId)
    inline.set(noteId, (inline.get(noteId) ?? 0) + n)
  }
  return uses
}

export interface UsageSummary {
  /** Notes that use any of the tags. */
  readonly notes: number
  readonly whole: number
  readonly inlineNotes: number
  readonly inlineBlocks: number
  /** When one of the notes was changed last; 0 without any. */
  readonly lastUsed: number
}

export const tagUsageSummary = (
  usage: TagUsage,
  tagIds: readonly string[],
  objects: Objects,
): UsageSummary => {
  const whole = new Set<string>()
  const inline = new Set<string>()
  let inlineBlocks = 0
  for (const use of tagIds.flatMap(id => usage.get(id) ?? [])) {
    for (const id of use.whole) whole.add(id)
    for (const [id, blocks] of use.inline) {
      inline.add(id)
      inlineBlocks += blocks
    }
  }
  const notes = new Set([...whole, ...inline])
  let lastUsed = 0
  for (const id of notes) lastUsed = Math.max(lastUsed, objects.get(id)?.lastUpdated ?? 0)
  return {
    notes: notes.size,
    whole: whole.size,
    inlineNotes: inline.size,
    inlineBlocks,
    lastUsed,
  }
}

// Levels

export interface TagHierarchy {
  readonly parent: ReadonlyMap<string, string>
  readonly children: ReadonlyMap<string, readonly string[]>
}

/** The parent is the next tag above in the path; levels that are no tags are skipped. */
export const tagHierarchy = (objects: Objects): TagHierarchy => {
  const tree = buildTitleTree(objects.values(), "tags")
  const parent = new Map<string, string>()
  const children = new Map<string, string[]>()
  for (const tag of objects.values()) {
    if (!isTag(tag) || !isLive(tag)) continue
    const own = titleNodeOf(tree, tag)
    if (own?.objectId !== tag.id) continue
    let above = own.parent === undefined ? undefined : tree.nodes.get(own.parent)
    while (above && !above.objectId) {
      above = above.parent === undefined ? undefined : tree.nodes.get(above.parent)
    }
    if (!above?.objectId) continue
    parent.set(tag.id, above.objectId)
    children.set(above.objectId, [...(children.get(above.objectId) ?? []), tag.id])
  }
  return { parent, children }
}

let cached: { readonly objects: Objects; readonly hierarchy: TagHierarchy } | null = null

export const cachedTagHierarchy = (objects: Objects): TagHierarchy => {
  if (cached?.objects !== objects) cached = { objects, hierarchy: tagHierarchy(objects) }
  return cached.hierarchy
}

/** The tag and all below it. */
export const tagSubtree = ({ children }: TagHierarchy, tagId: string): string[] => {
  const ids = [tagId]
  for (const id of ids) ids.push(...(children.get(id) ?? []))
  return ids
}

/** The note that is called like a tag. */
export const sameNameNote = (objects: Objects, title: string): ObjectRecord | undefined => {
  const key = titleKey(title)
  return [...objects.values()]
    .filter(note => counts(note) && !isTag(note) && nameKeysOf(note).title === key)
    .sort((a, b) => b.lastUpdated - a.lastUpdated)[0]
}
