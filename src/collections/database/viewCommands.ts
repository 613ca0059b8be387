/** What making an object in a view means, and where the columns of its table lead. */
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds, writingClasses } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { presetForNewItem } from "../views/newItemPresets.ts"
import type { ViewGroup } from "../views/queryCollection.ts"
import { type CollectionScope, namesClasses } from "../views/scopeFields.ts"

/** The classes whose objects people make by typing a title. */
export const createdClasses = (): readonly string[] => [
  ...writingClasses,
  classIds.okr,
  ...customClassIds(),
]

const filteredClass = (filters: readonly ViewFilter[]): string | undefined =>
  filters.filter(namesClasses).find(({ values }) => values.length === 1)?.values[0]

export const newItemClass = (
  { preset }: Pick<ViewGroup, "preset">,
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  usual: string = classIds.concept,
): string =>
  (preset && "classId" in preset ? preset.classId : null) ??
  scope.classId ??
  filteredClass(filters) ??
  usual

type Open = (objectId: string) => void

/** Whoever enters one title after the other isn't led away from the list. */
export const offerToOpen = ({ id, title }: ObjectRecord, open: Open = navigateToObject): void => {
  showToast(translate("notesDb.exists", { name: title }), {
    action: { label: translate("batchTrash.open"), run: () => open(id) },
  })
}

/** Offers to open the object that has the title already, which stays as it is. False when there is none. */
export const offerIfThere = (title: string, open?: Open): boolean => {
  const existing = findNote(title)
  if (existing) offerToOpen(existing, open)
  return existing !== undefined
}

export const createInGroup = async (
  title: string,
  group: ViewGroup,
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  properties: readonly PropertyDefinition[],
): Promise<void> => {
  if (offerIfThere(title)) return
  const classId = newItemClass(group, scope, filters)
  const preset = presetForNewItem({}, group.preset, scope, filters, properties)
  const object = await findOrCreateTitled(title, classId, preset)
  // The title is a day or a period, whose note is no part of the group.
  if (object.objectClassId !== classId) offerToOpen(object)
}

const sortFieldOfColumn: Readonly<Record<string, ViewSort["field"]>> = { iteration: "iterated" }
const filterFieldOfColumn: Readonly<Record<string, ViewFilter["field"]>> = {
  tags: "tag",
  iteration: "iterated",
}

export const columnSort = (
  column: string,
  fields: readonly ViewSort["field"][],
): ViewSort["field"] | null =>
  fields.find(field => field === (sortFieldOfColumn[column] ?? column)) ?? null

export const columnFilter = (
  column: string,
  fields: readonly ViewFilter["field"][],
): ViewFilter["field"] | null =>
  fields.find(field => field === (filterFieldOfColumn[column] ?? column)) ?? null
