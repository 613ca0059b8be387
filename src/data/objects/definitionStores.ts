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

/** Also for views that only name a class, as the user may rename it. */
export const useStoredClasses = (): ReadonlyMap<string, ClassDefinition> =>
  useStateStore(storedClassesStore, ({ stored }) => stored)

/** Equal ones change nothing: nearly every view depends on them. */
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
  /** The template keys that it serves. */
  readonly scopes: readonly string[]
  readonly blocks: readonly BlockSpec[]
}

type Skeletons = ReadonlyMap<string, readonly BlockSpec[]>

export const officialTemplatesStore = createStateStore<{
  readonly templates: readonly OfficialTemplate[]
  /** What the parts of an object begin with, by part. */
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

/** For `isUntouchedPart`: what every part beyond the notes begins with. */
export const partSkeletons = (): Skeletons =>
  new Map(extraParts.map(part => [part, partSkeleton(part)]))

/** The template that new pages get. A choice that is gone gives way to the official one. */
export const resolveTemplateChoice = (
  key: string,
  stored: TemplateChoice | null | undefined,
  ownTemplateIds: readonly string[],
): TemplateChoice => {
  if (stored && (stored === "blank" || ownTemplateIds.includes(stored))) return stored
  return officialTemplateFor(key) ? "official" : "blank"
}
