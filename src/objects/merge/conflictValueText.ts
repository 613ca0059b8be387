/*
 * Turns a property key and its stored value into words for a person who compares two notes. Both
 * exports find the property by its id first, then fall back to labels or formats that need no
 * property. The value text goes from special keys to general shapes, and the first branch that
 * fits ends the search.
 */
import { loadedObject } from "#data/objects/findObjects.ts"
import { todayString } from "#model/dates/timeZone.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { readCover } from "#model/links/iconsAndCovers.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import { builtinClasses } from "#model/objects/classDefinitions.ts"
import { optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import { classProperties, customClassIds } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isObjectProperty, kindInfo } from "#model/objects/propertyKinds.ts"
import { normalizeRepeatRule } from "#model/tasks/repeatRules.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"

/** Looks in all types, since notes keep the values of properties that only other types have. */
const propertyOf = ({ objectClassId }: ObjectRecord, key: string) => {
  // The note's own type comes first, so its definition wins where several types have a property
  // with this id.
  const classIds = [objectClassId, ...builtinClasses.keys(), ...customClassIds()]
  return classIds.flatMap(classProperties).find(({ id }) => id === key)
}

/** Labels of values that aren't properties of the type. */
const fixedLabels: Readonly<Record<string, MessageKey>> = {
  description: "objectHeader.description",
  icon: "objectTypes.icon",
  cover: "iconCover.cover",
  layout: "noteLayout.menu",
}

/** The name of a property for which the two notes have different values. */
export const conflictLabel = (target: ObjectRecord, key: string): string => {
  // The check for own keys keeps a key such as "toString" from matching something that the object
  // inherits.
  if (Object.hasOwn(fixedLabels, key)) return translate(fixedLabels[key]!)
  const property = propertyOf(target, key)
  return property ? propertyLabel(property) : translate("merge.otherProperty")
}

export const conflictValueText = (target: ObjectRecord, key: string, value: unknown): string => {
  const property = propertyOf(target, key)
  if (key === taskRepeatProperty.id) {
    const rule = normalizeRepeatRule(value)
    return rule ? describeRepeat(rule, todayString()) : "—"
  }
  // The reader takes a whole set of properties, so the single value is wrapped. With { preset:
  // "teal", y: 50 } the result is the preset's name, and the position isn't shown. A cover that
  // can't be read falls through to the general branches.
  const cover = key === "cover" && readCover({ properties: { cover: value } })
  if (cover) {
    if ("preset" in cover) return translate(`iconCover.preset.${cover.preset}`)
    return "src" in cover ? cover.src : translate("mediaBlock.image")
  }
  if (property && Array.isArray(value)) {
    const nameOf = (id: string): string => {
      // A linked note that isn't loaded is shown by its id, and so is an option that no longer
      // exists.
      if (isObjectProperty(property)) return loadedObject(id)?.title ?? id
      const option = property.options?.find(each => each.id === id)
      return option ? optionWords(option) : id
    }
    return joinItems(value.map(id => nameOf(String(id))))
  }
  if (key === "layout")
    return translate(value === "document" ? "noteLayout.document" : "noteLayout.outline")
  if (typeof value === "boolean") return value ? "✓" : "—"
  if (typeof value !== "string") return JSON.stringify(value)
  // A range such as "2024-05-01T09:00/2024-05-02T10:00" becomes "2024-05-01 09:00 → 2024-05-02
  // 10:00".
  return property && kindInfo(property.kind).value === "date"
    ? value.replaceAll("T", " ").replace("/", " → ")
    : value
}
