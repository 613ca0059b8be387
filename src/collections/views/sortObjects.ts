/** Puts the objects of a view in order. */
import { intlLocale, type Language } from "#model/i18n/languages.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isLabelProperty, kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { selectedOptions } from "#model/objects/propertyValues.ts"
import { nameOrder } from "#model/titles/titleKeys.ts"
import type { ViewSort } from "#model/views/viewDefinitions.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { propertyOfField } from "./scopeFields.ts"
import { fixedFieldOf } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

const collators = new Map<Language, Intl.Collator>()

export const collatorOf = (language: Language): Intl.Collator => {
  let collator = collators.get(language)
  if (!collator) {
    collator = nameOrder(intlLocale(language))
    collators.set(language, collator)
  }
  return collator
}

/** The value as a number. `NaN` stands for no value and comes last. */
const sortValue = ({ properties: values }: ObjectRecord, property: PropertyDefinition): number => {
  const value = values[property.id]
  if (isLabelProperty(property)) {
    const last = selectedOptions(values, property).at(-1)
    return last ? property.options.indexOf(last) : Number.NaN
  }
  if (kindInfo(property.kind).value === "boolean") return value === true ? 1 : 0
  if (typeof value === "number") return value
  if (typeof value !== "string") return Number.NaN
  // A day without a time is read as UTC. Days with a time must be as well, or they
  // could land on another day.
  const start = value.split("/")[0]!
  return Date.parse(start.includes("T") ? `${start}Z` : start)
}

/** Below zero when `a` comes first. Objects without a value come last in both directions. */
type Compare = (a: ObjectRecord, b: ObjectRecord) => number

const compareTexts = (
  textOf: (object: ObjectRecord) => string,
  language: Language,
  sign: number,
): Compare => {
  const { compare } = collatorOf(language)
  return (a, b) => {
    const [first, second] = [textOf(a), textOf(b)]
    if (!first || !second) return Number(!first) - Number(!second)
    return sign * compare(first, second)
  }
}

const compareNumbers = (numberOf: (object: ObjectRecord) => number, sign: number): Compare => {
  // Values are cached, since sorting compares each object a dozen times.
  const known = new Map<ObjectRecord, number>()
  const cached = (object: ObjectRecord): number => {
    let value = known.get(object)
    if (value === undefined) known.set(object, (value = numberOf(object)))
    return value
  }
  return (a, b) => {
    const [first, second] = [cached(a), cached(b)]
    const [noFirst, noSecond] = [Number.isNaN(first), Number.isNaN(second)]
    return noFirst || noSecond ? Number(noFirst) - Number(noSecond) : sign * (first - second)
  }
}

const compareBySort = (
  { field, desc }: ViewSort,
  properties: Properties,
  language: Language,
): Compare => {
  const sign = desc ? -1 : 1
  const fixed = fixedFieldOf(field)?.sort
  if (fixed?.order === "letters") return compareTexts(fixed.by, language, sign)
  if (fixed) return compareNumbers(fixed.by, sign)
  const property = propertyOfField(field, properties)
  if (!property) return () => 0
  return kindInfo(property.kind).order === "letters"
    ? compareTexts(object => textOf(object.properties[property.id]), language, sign)
    : compareNumbers(object => sortValue(object, property), sign)
}

/**
 * The first rule that tells two objects apart decides. If none does, the object that was
 * changed later comes first.
 */
export const compareBySorts = (
  sorts: readonly ViewSort[],
  properties: Properties,
  language: Language,
): Compare => {
  const compares = sorts.map(sort => compareBySort(sort, properties, language))
  return (a, b) => {
    for (const compare of compares) {
      const order = compare(a, b)
      if (order) return order
    }
    return b.lastUpdated - a.lastUpdated
  }
}
