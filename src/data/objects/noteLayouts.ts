/**
 * Whether a note is shown as an outline or as a document: chosen for the note itself, else for its
 * class, else for the whole space.
 */
import type { MessageKey } from "#model/i18n/messages.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sharedSetting } from "../prefs/sharedSetting.ts"
import { updateObjectsBatch } from "./updateObject.ts"

export type NoteLayout = "outline" | "document"

export interface NoteLayoutDefaults {
  readonly system?: NoteLayout
  /** By class id. */
  readonly types?: Readonly<Record<string, NoteLayout>>
}

const isLayout = (value: unknown): value is NoteLayout =>
  value === "outline" || value === "document"

// Reading

export const ownLayout = (object: Pick<ObjectRecord, "properties">): NoteLayout | null =>
  isLayout(object.properties.layout) ? object.properties.layout : null

export const systemLayout = ({ system }: NoteLayoutDefaults): NoteLayout => system ?? "outline"

export const typeLayout = (defaults: NoteLayoutDefaults, classId: string): NoteLayout =>
  defaults.types?.[classId] ?? systemLayout(defaults)

export const effectiveLayout = (
  object: Pick<ObjectRecord, "properties" | "objectClassId"> | null | undefined,
  defaults: NoteLayoutDefaults,
): NoteLayout => {
  if (!object) return systemLayout(defaults)
  return ownLayout(object) ?? typeLayout(defaults, object.objectClassId)
}

export const noteLayoutLabel = (layout: NoteLayout): MessageKey =>
  layout === "document" ? "noteLayout.document" : "noteLayout.outline"

export const noteLayoutOf = (objectId: string): NoteLayout =>
  effectiveLayout(outlineStore.getState().objects.get(objectId), noteLayoutDefaults.get())

export const paneNoteLayout = (pane: string): NoteLayout =>
  noteLayoutOf(outlineStore.getState().panes.get(pane)?.objectId ?? "")

export const useNoteLayout = (objectId: string): NoteLayout => {
  const object = useOutlineStore(state => state.objects.get(objectId))
  const defaults = useStateStore(noteLayoutDefaults.store, ({ value }) => value)
  return effectiveLayout(object, defaults)
}

// The defaults

const layoutDefaults = (
  system: NoteLayout | undefined,
  types: Readonly<Record<string, NoteLayout>>,
): NoteLayoutDefaults => ({
  ...(system && { system }),
  ...(Object.keys(types).length > 0 && { types }),
})

/** Leaves out every value that isn't a layout. */
export const parseNoteLayouts = (text: string | null): NoteLayoutDefaults => {
  const stored = parseJsonText(text)
  if (!isRecord(stored)) return {}
  const types = Object.entries(isRecord(stored.types) ? stored.types : {}).filter(
    (entry): entry is [string, NoteLayout] => isLayout(entry[1]),
  )
  return layoutDefaults(
    isLayout(stored.system) ? stored.system : undefined,
    Object.fromEntries(types),
  )
}

export const noteLayoutDefaults = sharedSetting({
  key: "noteLayouts",
  scope: "space",
  parse: parseNoteLayouts,
})

export const withSystemLayout = (
  defaults: NoteLayoutDefaults,
  system: NoteLayout,
): NoteLayoutDefaults => ({ ...defaults, system })

/** With null the class follows the layout of the whole space again. */
export const withTypeLayout = (
  { system, types = {} }: NoteLayoutDefaults,
  classId: string,
  layout: NoteLayout | null,
): NoteLayoutDefaults => {
  const { [classId]: _, ...others } = types
  return layoutDefaults(system, layout ? { ...others, [classId]: layout } : others)
}

/** How many notes would be shown in the other layout. */
export const countLayoutChanges = (
  objects: Iterable<ObjectRecord>,
  before: NoteLayoutDefaults,
  after: NoteLayoutDefaults,
): number => {
  let count = 0
  for (const object of objects) {
    if (!isLive(object) || ownLayout(object)) continue
    if (effectiveLayout(object, before) !== effectiveLayout(object, after)) count++
  }
  return count
}

// The notes' own layouts

interface LayoutOverride {
  readonly id: string
  /** The layout that was set for the note itself before the change. */
  readonly before: NoteLayout | null
}

/** The notes whose own layout isn't this one, each with the layout that it has now. */
export const layoutOverrides = (
  objects: Iterable<ObjectRecord>,
  layout: NoteLayout | null,
): LayoutOverride[] =>
  [...objects]
    .filter(object => isLive(object) && ownLayout(object) !== layout)
    .map(object => ({ id: object.id, before: ownLayout(object) }))

/**
 * Null removes the note's own layout. The note's time stays, or it would move to the top of the lists of
 * recent notes.
 */
export const writeNoteLayout = (id: string, layout: NoteLayout | null) =>
  updateObjectsBatch([id], ({ properties, ...record }) => {
    const { layout: _, ...others } = properties
    return { ...record, properties: layout ? { ...others, layout } : others }
  })
