/** The groups of a view: what objects can be grouped by, and the groups that a view shows. */

import { dayOfTime } from "#model/dates/timeZone.ts"
import type { Language } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty, periodGranularityProperty } from "#model/objects/builtinProperties.ts"
import { type GroupLabels, optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import { labelProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { selectedOptions, tagsOf } from "#model/objects/propertyValues.ts"
import type { DatabaseView, FixedGroup, ViewSort } from "#model/views/viewDefinitions.ts"
import { viewLayouts } from "#model/views/viewLayouts.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import {
  type CollectionScope,
  type IsOffered,
  mayHaveTags,
  mixesClasses,
  type OfferedFields,
  offeredFields,
} from "./scopeFields.ts"
import { collatorOf } from "./sortObjects.ts"
import { fixedFieldOf } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

/** The properties of a new object in a group. */
export type GroupPreset =
  | { readonly classId: string }
  | { readonly tag: string }
  | { readonly property: string; readonly option: string }

/**
 * Keys are unique among the groups of one view, but objects need not be: grouping by tag, or by a
 * property with several values, puts the same object in more than one group. Adding up the group
 * sizes can therefore give more than the number of objects.
 */
export interface ViewGroup {
  /** `all` for a view without groups. Else a day, the id of a class, tag or option, or `none`. */
  readonly key: string
  /** Empty for `all`. */
  readonly label: string
  /**
   * Set for groups of options only; it is the option's own colour name.
   */
  readonly color?: string
  readonly objects: readonly ObjectRecord[]
  /**
   * Left out for `all`, for days and for `none`, since none of these stands for one class, tag or
   * option that a new object could be given.
   */
  readonly preset?: GroupPreset
  /** How many objects the group has, if only some of them are given. */
  readonly total?: number
}

/** The name of a group as text, for sentences, screen readers, paper and files. */
export const groupWords = ({ preset, label }: ViewGroup, language?: Language): string =>
  preset && "option" in preset
    ? optionWords({ id: preset.option, name: label, color: "gray" }, language)
    : label

export interface GroupSurroundings {
  readonly today: string
  /**
   * Gives tag groups their labels, and thereby also their order.
   */
  readonly titleOf: (id: string) => string
  /** False for tags that are in the trash or deleted. Objects may still have their ids. */
  readonly liveTag: (id: string) => boolean
  readonly labels: GroupLabels
}

/** What the groups depend on in the view itself. */
interface GroupedView {
  /**
   * Only the first sort matters here, and only when grouping by day.
   */
  readonly sorts: readonly ViewSort[]
  /** The property whose options are the groups. */
  readonly property: PropertyDefinition | undefined
  /** Keeps groups of options that no object has. Boards show these as empty columns. */
  readonly keepEmpty: boolean
}

/**
 * Gives one group even for an empty list, so a view without groups still has its `all` group.
 * Option grouping also falls back to this.
 */
const ungrouped = (objects: readonly ObjectRecord[]): ViewGroup[] => [
  { key: "all", label: "", objects },
]

const classGroups = (
  objects: readonly ObjectRecord[],
  { labels }: GroupSurroundings,
): ViewGroup[] =>
  [...groupBy(objects, object => object.objectClassId)].map(([classId, members]) => ({
    key: classId,
    label: labels.type(classId),
    objects: members,
    preset: { classId },
  }))

/**
 * An object goes into the group of each of its live tags. With A tagged x and y, B tagged x and C
 * untagged, the groups are x with A and B, y with A, and `none` with C.
 */
const tagGroups = (
  objects: readonly ObjectRecord[],
  { titleOf, liveTag, labels }: GroupSurroundings,
): ViewGroup[] => {
  const tagged = new Map<string, ObjectRecord[]>()
  const untagged: ObjectRecord[] = []
  for (const object of objects) {
    // Dead tags are dropped before the check for emptiness. An object that has only deleted tags
    // thus lands in `none` instead of disappearing from the view.
    const tags = tagsOf(object).filter(liveTag)
    if (!tags.length) untagged.push(object)
    for (const tag of tags) {
      const group = tagged.get(tag)
      if (group) group.push(object)
      else tagged.set(tag, [object])
    }
  }
  const { compare } = collatorOf(labels.locale)
  // Sorted by title, in the order of the labels' language. `none` is appended after the sort, so
  // it stays last whatever its label is.
  const groups: ViewGroup[] = [...tagged]
    .map(([tag, members]) => ({ key: tag, label: titleOf(tag), objects: members, preset: { tag } }))
    .sort((a, b) => compare(a.label, b.label))
  return untagged.length
    ? [...groups, { key: "none", label: labels.noTag(), objects: untagged }]
    : groups
}

/**
 * Doesn't sort the days itself: their order comes from grouping the objects in the order in which
 * they are given.
 */
const dayGroups = (
  objects: readonly ObjectRecord[],
  { labels, today }: GroupSurroundings,
  { sorts }: GroupedView,
): ViewGroup[] => {
  // The list of sorts may be empty; `sort` is then undefined and the days are those of the last
  // update.
  const sort = sorts[0] && fixedFieldOf(sorts[0].field)?.sort
  // Days follow the first sort only if its field is ordered by days and allows grouping by them. A
  // view sorted by a field of letters or numbers is grouped by the last update instead.
  const timeOf =
    sort?.order === "days" && sort.groupsDays
      ? sort.by
      : ({ lastUpdated }: ObjectRecord) => lastUpdated
  return [...groupBy(objects, object => dayOfTime(timeOf(object)))].map(([day, members]) => ({
    key: day,
    label: labels.day(day, today),
    objects: members,
  }))
}

const optionGroups = (
  objects: readonly ObjectRecord[],
  { labels }: GroupSurroundings,
  { property, keepEmpty }: GroupedView,
): ViewGroup[] => {
  // The property was deleted.
  if (!property) return ungrouped(objects)
  // Objects without a value are collected under null, which no option id can equal. Each option
  // gets its list up front, which the lookups with `!` below rely on: `selectedOptions` must
  // return only options of this property.
  const chosen = new Map<string | null, ObjectRecord[]>([[null, []]])
  for (const option of property.options ?? []) chosen.set(option.id, [])
  for (const object of objects) {
    const options = selectedOptions(object.properties, property)
    if (!options.length) chosen.get(null)!.push(object)
    for (const { id } of options) chosen.get(id)!.push(object)
  }
  // Groups follow the order of the property's options, not the order in which objects use them.
  const groups = (property.options ?? []).map(
    (option): ViewGroup => ({
      key: option.id,
      label: labels.option(option),
      color: option.color,
      objects: chosen.get(option.id)!,
      preset: { property: property.id, option: option.id },
    }),
  )
  const rest = { key: "none", label: labels.unset(property), objects: chosen.get(null)! }
  // `keepEmpty` applies to options only. With three options that have 2, 0 and 1 objects and none
  // unset, there are three groups if it is true and two if not; `none` is left out either way.
  return [
    ...groups.filter(group => keepEmpty || group.objects.length),
    ...(rest.objects.length ? [rest] : []),
  ]
}

interface Grouping {
  /** `v0` stands for the name of the property. */
  readonly label: MessageKey
  /**
   * True if the grouping is offered everywhere, else a test of the scope.
   */
  readonly offered: true | IsOffered
  readonly groupsOf: (
    objects: readonly ObjectRecord[],
    surroundings: GroupSurroundings,
    view: GroupedView,
  ) => ViewGroup[]
}

/** In the order in which views offer them. */
const groupings: Readonly<Record<FixedGroup | "properties", Grouping>> = {
  none: { label: "objectTable.noGrouping", offered: true, groupsOf: ungrouped },
  class: { label: "objectTable.byType", offered: mixesClasses, groupsOf: classGroups },
  properties: { label: "objectTable.byValue", offered: true, groupsOf: optionGroups },
  tag: { label: "objectTable.byTag", offered: mayHaveTags, groupsOf: tagGroups },
  day: { label: "objectTable.byDate", offered: true, groupsOf: dayGroups },
}

/** A view stores its grouping as a `FixedGroup` or as the id of a property. */
const groupingOf = (group: string): Grouping =>
  Object.hasOwn(groupings, group) ? groupings[group as FixedGroup] : groupings.properties

/**
 * If no property has this id, the id itself fills the label's placeholder.
 */
export const groupLabel = (group: string, properties: Properties): string => {
  const property = properties.find(({ id }) => id === group)
  return translate(groupingOf(group).label, { v0: property ? propertyLabel(property) : group })
}

const canGroup = ({ kind }: PropertyDefinition): boolean => kindInfo(kind).group

export const viewGroupsOf = (
  objects: readonly ObjectRecord[],
  group: string,
  properties: Properties,
  surroundings: GroupSurroundings,
  view: Omit<GroupedView, "property">,
): ViewGroup[] => {
  // A property that exists but whose kind can't be grouped is treated like a deleted one:
  // `property` stays undefined, and `optionGroups` returns the single `all` group.
  const property = properties.find(each => each.id === group && canGroup(each))
  return groupingOf(group).groupsOf(objects, surroundings, { ...view, property })
}

// The groupings that a view offers

export const defaultGroupOf = (classId: string | null): string => {
  // Without a class the scope can hold objects of several classes, so these become the groups.
  if (!classId) return "class"
  if (classId === classIds.period) return periodGranularityProperty.id
  const { id } = maturityProperty
  // Maturity is the default only for classes whose labels include it. Otherwise the view would be
  // grouped by a property that its objects don't have.
  return labelProperties(classId).some(property => property.id === id) ? id : "none"
}

/**
 * Derived from `groupings`, so the offered groups keep its order and can't drift apart from it.
 */
const offeredGroups = Object.fromEntries(
  Object.entries(groupings).map(([group, { offered }]) => [group, offered]),
) as OfferedFields<FixedGroup>

export const groupOptions = (scope: CollectionScope, properties: Properties): string[] => {
  // The same test as in `viewGroupsOf`, so each property offered here is one that can really be
  // grouped.
  const ids = properties.filter(canGroup).map(({ id }) => id)
  return offeredFields(offeredGroups, ids, scope)
}

/**
 * Properties with several values are left out, because `optionGroups` would put one object into
 * several columns.
 */
export const boardGroupOptions = (scope: CollectionScope, properties: Properties): string[] => {
  const options = [
    ...(mixesClasses(scope) ? ["class"] : []),
    ...properties
      .filter(({ kind, multiple }) => kindInfo(kind).board && !multiple)
      .map(({ id }) => id),
  ]
  // Never returns an empty list; `boardGroupOf` needs at least one entry for its last fallback.
  return options.length ? options : ["class"]
}

export const boardGroupOf = (
  requested: string | null,
  scope: CollectionScope,
  properties: Properties,
): string => {
  const options = boardGroupOptions(scope, properties)
  // Tried in this order, and only if the board offers them. If `p1` and `p2` are the only options
  // and a deleted property was requested, neither maturity nor class is there, so the result is
  // `p1`.
  const wanted = [requested, maturityProperty.id, "class"]
  return wanted.find(key => key !== null && options.includes(key)) ?? options[0]!
}

/**
 * Boards need columns, so their stored group is checked against the options and replaced if it
 * isn't one. Other layouts keep a stored group unchecked, and only null leads to the default of
 * the class.
 */
export const effectiveGroup = (
  { layout, group }: Pick<DatabaseView, "layout" | "group">,
  scope: CollectionScope,
  properties: Properties,
): string =>
  viewLayouts[layout].groupsAreColumns
    ? boardGroupOf(group, scope, properties)
    : (group ?? defaultGroupOf(scope.classId))
