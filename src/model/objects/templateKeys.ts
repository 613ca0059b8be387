/** Says what templates are for, and finds parts that still hold their first content. */
import type { BlockSpec, ObjectPart } from "../blocks/block.ts"
import { headingSpec, sameSpecs } from "../blocks/blockSpecs.ts"
import { isPeriodUnit, type PeriodUnit, periodUnits } from "../dates/dayMath.ts"
import { classIds } from "./builtinClasses.ts"
import type { ObjectProperties, ObjectRecord } from "./objectRecord.ts"
import { periodGranularityOf } from "./propertyValues.ts"

const periodPrefix = `${classIds.period}:`

export const periodTemplateKey = (unit: PeriodUnit): string => periodPrefix + unit

/** Templates belong to a class; those of period notes to one kind of period. */
export const templateKeyOf = (classId: string, properties: ObjectProperties): string => {
  const unit = classId === classIds.period ? periodGranularityOf(properties) : null
  return unit ? periodTemplateKey(unit) : classId
}

export const classOfTemplateKey = (key: string): string =>
  key.startsWith(periodPrefix) ? classIds.period : key

export const granularityOfTemplateKey = (key: string): PeriodUnit | null => {
  const unit = key.startsWith(periodPrefix) ? key.slice(periodPrefix.length) : null
  return isPeriodUnit(unit) ? unit : null
}

export const templateKeysOf = (classId: string): readonly string[] =>
  classId === classIds.period ? periodUnits.map(periodTemplateKey) : [classId]

/** A template that is inserted into outlines, not one for new pages. */
export const isBlockTemplate = (
  object: Pick<ObjectRecord, "objectClassId" | "properties">,
): boolean =>
  object.objectClassId === classIds.template && object.properties.templateFor === "block"

/** The headings that parts began with before 22 December 2026. */
export const partTemplates: Readonly<Record<"agency" | "reference", readonly BlockSpec[]>> = {
  agency: [
    headingSpec("h2", "概念层：概念性理解"),
    headingSpec("h2", "操作层：agent 消灭操作门槛"),
    headingSpec("h2", "思想层：idea、判断、决策、行动"),
  ],
  reference: [
    headingSpec("h2", "📥 inbox"),
    headingSpec("h2", "📚 ref."),
    headingSpec("h2", "📦 archive"),
  ],
}

/** Whether a part still holds what it was created with; `skeletons` are the current beginnings. */
export const isUntouchedPart = (
  skeletons: ReadonlyMap<string, readonly BlockSpec[]>,
  part: ObjectPart,
  specs: readonly BlockSpec[],
): boolean => {
  if (part === "notes") return false
  const skeleton = skeletons.get(part)
  return sameSpecs(specs, partTemplates[part]) || (!!skeleton && sameSpecs(specs, skeleton))
}
