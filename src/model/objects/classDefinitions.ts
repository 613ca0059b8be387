/** The definition of a class: its name and the properties of its objects. Also reads stored definitions. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { type BuiltinClassId, classIds } from "./builtinClasses.ts"
import * as own from "./builtinProperties.ts"
import {
  isLabelProperty,
  isObjectProperty,
  isSystemProperty,
  kindInfo,
  type PropertyDefinition,
  type PropertyKind,
  type PropertyOption,
  type PropertyVisibility,
  visibilities,
} from "./propertyKinds.ts"

export interface ClassDefinition {
  readonly id: string
  readonly name: string
  readonly description: string
  readonly custom: boolean
  /** The name of an icon. */
  readonly icon?: string
  /** A name of the palette. */
  readonly color?: string
  /** Orders the custom classes. */
  readonly createdAt?: number
  /** In display order. */
  readonly properties: readonly PropertyDefinition[]
}

type SystemKind = "description" | "aliases" | "tags" | "createdAt" | "lastUpdated" | "iteration"

export const systemProperty = (
  kind: SystemKind,
  visibility: PropertyVisibility = "always",
): PropertyDefinition => ({ id: kind, kind, name: "", visibility })

const aliases = systemProperty("aliases")
const tags = systemProperty("tags")
const iteration = systemProperty("iteration")
const times = [systemProperty("createdAt"), systemProperty("lastUpdated")]
const hiddenTimes = [systemProperty("createdAt", "hidden"), systemProperty("lastUpdated", "hidden")]

/** The built-in properties that a custom class may take up or drop, but never change. */
export const sharedBuiltinProperties: readonly PropertyDefinition[] = [
  own.maturityProperty,
  own.importanceProperty,
  iteration,
]

export const isOfficialProperty = (property: { readonly id: string }): boolean =>
  sharedBuiltinProperties.some(shared => shared.id === property.id)

const ratings = [own.maturityProperty, own.importanceProperty]
const noteProperties = [aliases, tags, ...ratings, ...times, iteration]

type BuiltinDefinition = Pick<ClassDefinition, "name" | "icon" | "color" | "properties">

const definitions: Readonly<Record<BuiltinClassId, BuiltinDefinition>> = {
  [classIds.concept]: { name: "概念", properties: noteProperties },
  [classIds.idea]: { name: "Idea", properties: noteProperties },
  [classIds.page]: { name: "页面", properties: noteProperties },
  [classIds.book]: {
    name: "书",
    icon: "book",
    color: "emerald",
    properties: [
      aliases,
      tags,
      own.authorProperty,
      own.publishYearProperty,
      own.readingLogProperty,
      own.myRatingProperty,
      ...ratings,
      ...times,
      iteration,
    ],
  },
  [classIds.movie]: {
    name: "电影",
    icon: "film",
    color: "rose",
    properties: [
      aliases,
      tags,
      own.directorProperty,
      own.releaseYearProperty,
      own.watchDateProperty,
      own.familyMovieProperty,
      own.myRatingProperty,
      ...times,
      iteration,
    ],
  },
  [classIds.person]: {
    name: "人物",
    icon: "user",
    color: "orange",
    properties: [aliases, tags, ...times, iteration],
  },
  [classIds.article]: {
    name: "zevrin",
    icon: "star",
    color: "rose",
    properties: [
      own.articleQualityProperty,
      own.articleSourceTitleProperty,
      own.articleIssueProperty,
      own.articleCategoryProperty,
      tags,
      own.articleIntroProperty,
      own.articleLinkProperty,
      systemProperty("description", "hideEmpty"),
      systemProperty("aliases", "hideEmpty"),
      ...hiddenTimes,
      own.articleSourceLinkProperty,
      ...ratings,
      iteration,
    ],
  },
  [classIds.dailyNote]: { name: "日记", properties: [tags, own.dayScoreProperty, ...hiddenTimes] },
  [classIds.period]: {
    name: "时间",
    properties: [own.periodGranularityProperty, tags, ...hiddenTimes],
  },
  [classIds.okr]: {
    name: "OKR",
    icon: "target",
    color: "red",
    properties: [own.okrPeriodProperty, own.okrParentProperty, own.okrAreaProperty, tags, ...times],
  },
  [classIds.task]: {
    name: "任务",
    properties: [
      own.taskStatusProperty,
      own.taskQuadrantProperty,
      own.taskDateProperty,
      own.taskDeadlineProperty,
      own.taskRepeatProperty,
      own.taskRelatedProperty,
      tags,
      aliases,
      { ...own.taskCompletedProperty, visibility: "hideEmpty" },
      ...times,
    ],
  },
  [classIds.database]: {
    name: "数据库",
    icon: "table",
    color: "teal",
    properties: [aliases, tags, ...hiddenTimes],
  },
  [classIds.tag]: { name: "标签", properties: [aliases] },
  [classIds.template]: { name: "模板", properties: [] },
}

export const builtinClasses: ReadonlyMap<string, ClassDefinition> = new Map(
  Object.entries(definitions).map(([id, definition]) => [
    id,
    { id, description: "", custom: false, ...definition },
  ]),
)

export const newCustomClass = (id: string, name: string, now: number): ClassDefinition => ({
  id,
  name: name.trim(),
  description: "",
  custom: true,
  icon: "file",
  color: "blue",
  createdAt: now,
  properties: [systemProperty("description"), tags, aliases, ...hiddenTimes],
})

const readVisibility = (value: unknown, fallback: PropertyVisibility): PropertyVisibility =>
  visibilities.find(visibility => visibility === value) ?? fallback

const parseOptions = (stored: unknown): PropertyOption[] => {
  const options = new Map<string, PropertyOption>()
  for (const option of Array.isArray(stored) ? stored : []) {
    if (!isRecord(option)) continue
    const { id, color } = option
    const name = textOf(option.name).trim()
    if (typeof id !== "string" || id === "" || name === "" || options.has(id)) continue
    options.set(id, { id, name, color: typeof color === "string" ? color : "gray" })
  }
  return [...options.values()]
}

/** Null if the stored value isn't a property that users can make. */
const parsePropertyDefinition = (stored: unknown): PropertyDefinition | null => {
  if (!isRecord(stored)) return null
  const { id, kind, multiple, targetClassId, defaultOption } = stored
  const name = textOf(stored.name).trim()
  if (typeof id !== "string" || id === "" || name === "") return null
  if (typeof kind !== "string" || !kindInfo(kind).custom) return null
  const property: PropertyDefinition = {
    id,
    kind: kind as PropertyKind,
    name,
    visibility: readVisibility(stored.visibility, "always"),
  }
  if (isObjectProperty(property)) {
    const hasTarget = typeof targetClassId === "string" && targetClassId !== ""
    return {
      ...property,
      multiple: multiple === true,
      targetClassId: hasTarget ? targetClassId : classIds.page,
    }
  }
  if (!isLabelProperty(property)) return property
  const options = parseOptions(stored.options)
  const preselected = options.find(option => option.id === defaultOption)
  return {
    ...property,
    multiple: multiple === true,
    options,
    ...(preselected && { defaultOption: preselected.id }),
  }
}

/**
 * Reads a stored definition over a base. Whatever was stored, the base's system properties are there,
 * and shared built-in properties are as they are built in, save for their visibility.
 */
export const parseClassDefinition = (stored: unknown, base: ClassDefinition): ClassDefinition => {
  if (!isRecord(stored)) return base
  const system = base.properties.filter(isSystemProperty)
  const fixed = new Map(
    [...sharedBuiltinProperties, ...system].map(property => [property.id, property]),
  )
  const properties = new Map<string, PropertyDefinition>()
  for (const entry of Array.isArray(stored.properties) ? stored.properties : []) {
    if (!isRecord(entry) || typeof entry.id !== "string" || properties.has(entry.id)) continue
    const known = fixed.get(entry.id)
    const property = known
      ? { ...known, visibility: readVisibility(entry.visibility, known.visibility) }
      : parsePropertyDefinition(entry)
    if (property) properties.set(property.id, property)
  }
  for (const property of system) {
    if (!properties.has(property.id)) properties.set(property.id, property)
  }
  const { icon, color, createdAt, description } = stored
  return {
    ...base,
    name: textOf(stored.name).trim() || base.name,
    description: textOf(description),
    ...(typeof icon === "string" && icon !== "" && { icon }),
    ...(typeof color === "string" && color !== "" && { color }),
    ...(typeof createdAt === "number" && { createdAt }),
    properties: [...properties.values()],
  }
}
