/** Finds out which notes use which tags, either for the whole note or somewhere in the text. */

import { useEffect, useMemo, useRef, useState } from "react"
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { cacheLast, groupIn, liveOfClass, type Objects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { taggedObjects } from "#model/objects/propertyLinks.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { isTag, nameKeysOf, objectsCalled } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { type TitleTree, titleNodeOf, titleTreeOf } from "#model/titles/titleTree.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

/** How many blocks of a note contain a tag. */
export interface TagRefRow {
  readonly target_id: string
  readonly object_id: string
  readonly n: number
}

/** The uses in texts, by tag. Notes that are tagged as a whole are found without this. */
export type TagUsage = ReadonlyMap<string, readonly TagRefRow[]>

export const tagUsage = (rows: readonly TagRefRow[] = []): TagUsage =>
  groupBy(rows, ({ target_id }) => target_id)

const counts = (object: ObjectRecord | undefined): object is ObjectRecord =>
  object !== undefined && isLive(object) && !isBlockTemplate(object)

export interface UsageSummary {
  /** The number of notes that use any of the tags. */
  readonly notes: number
  readonly whole: number
  readonly inlineNotes: number
  readonly inlineBlocks: number
  /** When one of these notes was last changed. 0 without any notes. */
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
  let lastUsed = 0
  for (const tagId of tagIds) {
    for (const note of groupIn(taggedObjects(objects), tagId).values()) {
      if (!counts(note)) continue
      whole.add(note.id)
      lastUsed = Math.max(lastUsed, note.lastUpdated)
    }
    for (const { object_id: noteId, n } of usage.get(tagId) ?? []) {
      const note = objects.get(noteId)
      if (noteId === tagId || !counts(note)) continue
      inline.add(noteId)
      inlineBlocks += n
      lastUsed = Math.max(lastUsed, note.lastUpdated)
    }
  }
  let notes = whole.size
  for (const id of inline) if (!whole.has(id)) notes++
  return { notes, whole: whole.size, inlineNotes: inline.size, inlineBlocks, lastUsed }
}

// Levels

export interface TagHierarchy {
  readonly parent: ReadonlyMap<string, string>
  readonly children: ReadonlyMap<string, readonly string[]>
}

/**
 * The levels of tags. A tag's parent is the next tag above it in its path; levels
 * that aren't tags are skipped.
 */
const hierarchyOf = cacheLast((tree: TitleTree) =>
  cacheLast((tags: Objects): TagHierarchy => {
    const parent = new Map<string, string>()
    const children = new Map<string, string[]>()
    for (const tag of tags.values()) {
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
  }),
)

export const tagHierarchy = (objects: Objects): TagHierarchy =>
  hierarchyOf(titleTreeOf(objects, "tags"))(liveOfClass(objects, classIds.tag))

/** The tag and all below it. */
export const tagSubtree = ({ children }: TagHierarchy, tagId: string): string[] => {
  const ids = [tagId]
  for (const id of ids) ids.push(...(children.get(id) ?? []))
  return ids
}

/** The notes that have the name of the tag. */
const sameNameNotes = (objects: Objects, title: string): ObjectRecord[] => {
  const key = titleKey(title)
  return objectsCalled(objects, title).filter(
    note => counts(note) && !isTag(note) && nameKeysOf(note).title === key,
  )
}

export const hasSameNameNote = (objects: Objects, title: string): boolean =>
  sameNameNotes(objects, title).length > 0

/** The note with the name of the tag. If there are several, the one that was changed last. */
export const sameNameNote = (objects: Objects, title: string): ObjectRecord | undefined =>
  sameNameNotes(objects, title).sort((a, b) => b.lastUpdated - a.lastUpdated)[0]

let asked: { readonly version: number; readonly rows: Promise<readonly TagRefRow[]> } | null = null

/** The last answer, so that what is opened later has its numbers at once, and nothing moves for them. */
let lastRows: readonly TagRefRow[] | undefined

onNotesLeave(() => {
  lastRows = undefined
})

/** Components that ask for the same state of the data share one request. */
const tagRefsFor = (version: number): Promise<readonly TagRefRow[]> => {
  if (asked?.version === version) return asked.rows
  const rows = dataStore.tagRefs().then(answer => answer.rows)
  asked = { version, rows }
  rows.then(
    answer => {
      lastRows = answer
    },
    () => {
      if (asked?.rows === rows) asked = null
    },
  )
  return rows
}

interface TagRefs {
  /** Undefined until the first answer arrives. */
  readonly rows: readonly TagRefRow[] | undefined
  readonly failed: boolean
}

export const useTagRefs = (): TagRefs => {
  const version = useOutlineStore(({ dataVersion }) => dataVersion)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const [refs, setRefs] = useState<TagRefs>({ rows: lastRows, failed: false })
  const latest = useRef(version)
  latest.current = version
  useEffect(() => {
    if (isLoading) return
    tagRefsFor(version).then(
      rows => {
        if (latest.current !== version) return
        setRefs(known => ({
          rows: known.rows && sameValue(known.rows, rows) ? known.rows : rows,
          failed: false,
        }))
      },
      () => setRefs(({ rows }) => ({ rows, failed: true })),
    )
  }, [version, isLoading])
  return refs
}

export const useTagUsage = () => {
  const objects = useOutlineStore(state => state.objects)
  const { rows, failed } = useTagRefs()
  const usage = useMemo(() => tagUsage(rows), [rows])
  return { objects, usage, hierarchy: tagHierarchy(objects), isKnown: !!rows, failed }
}
