import { optionLabel, propertyLabel } from "#core/navigation/classLooks/classLabels.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import { classProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { normalizeRepeatRule } from "#model/tasks/repeatRules.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"

const propertyOf = ({ objectClassId }: ObjectRecord, key: string) =>
  classProperties(objectClassId).find(({ id }) => id === key)

/** The name of a property that two notes have different values of. */
export const conflictLabel = (target: ObjectRecord, key: string): string => {
  if (key === "description") return translate("objectHeader.description")
  const property = propertyOf(target, key)
  return property ? propertyLabel(property) : key
}

export const conflictValueText = (target: ObjectRecord, key: string, value: unknown): string => {
  const property = propertyOf(target, key)
  if (key === taskRepeatProperty.id) {
    const rule = normalizeRepeatRule(value)
    return rule ? describeRepeat(rule, todayString()) : "—"
  }
  if (property?.kind === "label" && Array.isArray(value)) {
    return value
      .map(id => {
        const option = property.options?.find(each => each.id === id)
        return option ? optionLabel(option) : String(id)
      })
      .join(", ")
  }
  if (typeof value === "boolean") return value ? "✓" : "—"
  if (typeof value !== "string") return JSON.stringify(value)
  return property?.kind === "date" ? value.replaceAll("T", " ").replace("/", " → ") : value
}
