import { type BlockSpec, extraParts, type ObjectPart } from "#model/blocks/block.ts"
import { blankSpecs } from "#model/blocks/blockSpecs.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { installCustomClasses } from "#model/objects/classRegistry.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

// Classes

export const storedClassesStore = createStateStore<{
  /** By class id. */
  readonly stored: ReadonlyMap<string, ClassDefinition>
}>({ stored: new Map() })

/**
 * Redraws the view when a class changes. Views that only show a class's name need it too, as the
 * user may rename the class.
 */
export const useStoredClasses = (): ReadonlyMap<string, ClassDefinition> =>
  useStateStore(storedClassesStore, ({ stored }) => stored)

/**
 * Classes that are equal to the known ones change nothing, since nearly every view depends on them.
 */
export const setStoredClasses = (stored: ReadonlyMap<string, ClassDefinition>): void => {
  if (sameValue([...stored], [...storedClassesStore.getState().stored])) return
  installCustomClasses(stored)
  storedClassesStore.setState({ stored })
}

// Templates

/** `official`, `blank`, or the id of a template of the user's own. */
export type TemplateChoice = string

export interface OfficialTemplate {
  readonly name: string
  /** The template keys for which it can be chosen. */
  readonly scopes: readonly string[]
  readonly blocks: readonly BlockSpec[]
}

type Skeletons = ReadonlyMap<string, readonly BlockSpec[]>

export const officialTemplatesStore = createStateStore<{
  readonly templates: readonly OfficialTemplate[]
  /** The first blocks of a new object, by part. */
  readonly skeletons: Skeletons
}>({ templates: [], skeletons: new Map() })

export const setOfficialTemplates = (
  templates: readonly OfficialTemplate[],
  skeletons: Skeletons = new Map(),
): void => officialTemplatesStore.setState({ templates, skeletons })

export const officialTemplateFor = (key: string): OfficialTemplate | undefined =>
  officialTemplatesStore.getState().templates.find(({ scopes }) => scopes.includes(key))

export const partSkeleton = (part: ObjectPart): readonly BlockSpec[] =>
  officialTemplatesStore.getState().skeletons.get(part) ?? blankSpecs

/** The first blocks of all parts except the notes. `isUntouchedPart` compares a part with them. */
export const partSkeletons = (): Skeletons =>
  new Map(extraParts.map(part => [part, partSkeleton(part)]))

/** The template that new pages get. If the chosen one no longer exists, it is the official one. */
export const resolveTemplateChoice = (
  key: string,
  stored: TemplateChoice | null | undefined,
  ownTemplateIds: readonly string[],
): TemplateChoice => {
  if (stored && (stored === "blank" || ownTemplateIds.includes(stored))) return stored
  return officialTemplateFor(key) ? "official" : "blank"
}
