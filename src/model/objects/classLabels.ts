/**
 * What classes, properties and options are called. Built-in ones are stored with one name for all
 * languages. People see it in their own language until somebody renames it.
 */
import { relativeDayLabel } from "../dates/dayLabels.ts"
import type { Language } from "../i18n/languages.ts"
import type { MessageKey } from "../i18n/messages.ts"
import { currentLanguage, translatorFor } from "../i18n/translate.ts"
import { type BuiltinClassId, builtinClassIds, classIds } from "./builtinClasses.ts"
import * as builtin from "./builtinProperties.ts"
import { builtinClasses } from "./classDefinitions.ts"
import { freeName, sameName } from "./classEditing.ts"
import { className, customClassIds } from "./classRegistry.ts"
import {
  isSystemProperty,
  kindInfo,
  type LabelProperty,
  type PropertyDefinition,
  type PropertyOption,
  type PropertyVisibility,
} from "./propertyKinds.ts"
import { classOfTemplateKey, granularityOfTemplateKey, periodTemplateKey } from "./templateKeys.ts"

const classKeys: Readonly<Record<BuiltinClassId, MessageKey>> = {
  [classIds.concept]: "objects.concept",
  [classIds.idea]: "objects.idea",
  [classIds.page]: "objects.page",
  [classIds.book]: "objects.book",
  [classIds.movie]: "objects.movie",
  [classIds.person]: "objects.person",
  [classIds.article]: "objects.zevrin",
  [classIds.dailyNote]: "objects.journal",
  [classIds.period]: "objects.time",
  [classIds.okr]: "objects.okr",
  [classIds.task]: "objects.task",
  [classIds.database]: "objects.database",
  [classIds.tag]: "objects.tag",
  [classIds.template]: "objects.template",
}

type Named = { readonly id: string; readonly name: string }

/**
 * Texts for built-in things by their ids. If the stored name is no longer `name`, a user has renamed the
 * thing, and the user's name is shown.
 */
type BuiltinTexts = ReadonlyMap<string, { readonly name: string; readonly key: MessageKey }>

const textsOf = (entries: readonly (readonly [Named, MessageKey])[]): BuiltinTexts =>
  new Map(entries.map(([{ id, name }, key]) => [id, { name, key }]))

const propertyTexts = textsOf([
  [builtin.maturityProperty, "objects.maturity"],
  [builtin.importanceProperty, "objects.importance"],
  [builtin.authorProperty, "objects.author"],
  [builtin.publishYearProperty, "objects.publishYear"],
  [builtin.readingLogProperty, "objects.reads"],
  [builtin.myRatingProperty, "objects.rating"],
  [builtin.directorProperty, "objects.director"],
  [builtin.releaseYearProperty, "objects.releaseYear"],
  [builtin.watchDateProperty, "objects.watchDate"],
  [builtin.familyMovieProperty, "objects.familyMovie"],
  [builtin.articleQualityProperty, "objects.zevrinQuality"],
  [builtin.articleSourceTitleProperty, "objects.zevrinSourceTitle"],
  [builtin.articleIssueProperty, "objects.zevrinIssue"],
  [builtin.articleCategoryProperty, "objects.zevrinCategory"],
  [builtin.articleIntroProperty, "objects.zevrinIntro"],
  [builtin.articleLinkProperty, "objects.zevrinLink"],
  [builtin.articleSourceLinkProperty, "objects.zevrinSourceLink"],
  [builtin.dayScoreProperty, "objects.dayScore"],
  [builtin.periodGranularityProperty, "objects.timeUnit"],
  [builtin.okrPeriodProperty, "objects.okrPeriod"],
  [builtin.okrParentProperty, "objects.okrParent"],
  [builtin.okrAreaProperty, "objects.okrArea"],
  [builtin.taskStatusProperty, "objects.taskStatus"],
  [builtin.taskQuadrantProperty, "objects.taskQuadrant"],
  [builtin.taskDateProperty, "objects.taskDate"],
  [builtin.taskDeadlineProperty, "objects.taskDeadline"],
  [builtin.taskRepeatProperty, "objects.taskRepeat"],
  [builtin.taskRelatedProperty, "objects.taskContext"],
  [builtin.taskCompletedProperty, "objects.taskCompleted"],
])

/** Expects the keys in the order of the options. */
const inOrder = (property: LabelProperty, keys: readonly MessageKey[]) =>
  property.options.map((option, index) => [option, keys[index]!] as const)

const optionTexts = textsOf([
  ...inOrder(builtin.maturityProperty, [
    "objects.p1",
    "objects.p2",
    "objects.p3",
    "objects.p4",
    "objects.p5",
  ]),
  ...inOrder(builtin.importanceProperty, [
    "objects.s1",
    "objects.s2",
    "objects.s3",
    "objects.s4",
    "objects.s5",
  ]),
  ...inOrder(builtin.okrAreaProperty, [
    "objects.areaWork",
    "objects.areaStudy",
    "objects.areaLife",
    "objects.areaMoney",
  ]),
  ...inOrder(builtin.periodGranularityProperty, [
    "objects.week",
    "objects.month",
    "objects.quarter",
    "objects.year",
  ]),
  ...inOrder(builtin.taskStatusProperty, [
    "objects.status_next",
    "objects.status_doing",
    "objects.status_waiting",
    "objects.status_someday",
    "objects.status_done",
    "objects.status_dropped",
  ]),
  ...inOrder(builtin.taskQuadrantProperty, [
    "objects.q1",
    "objects.q2",
    "objects.q3",
    "objects.q4",
  ]),
  ...inOrder(builtin.articleCategoryProperty, [
    "objects.zevrinCatArticle",
    "objects.zevrinCatVideo",
    "objects.zevrinCatPodcast",
    "objects.zevrinCatTweet",
    "objects.zevrinCatRepo",
    "objects.zevrinCatPdf",
    "objects.zevrinCatBook",
    "objects.zevrinCatDaily",
  ]),
])

const nameIn = (texts: BuiltinTexts, { id, name }: Named, language: Language): string => {
  const text = texts.get(id)
  return text?.name === name ? translatorFor(language)(text.key) : name
}

export const classLabel = (classId: string, language = currentLanguage()): string => {
  const name = className(classId)
  const isUnchanged = name === builtinClasses.get(classId)?.name
  return isUnchanged ? translatorFor(language)(classKeys[classId as BuiltinClassId]) : name
}

/** Also for template keys, which name a class together with its kind of period: "Period · Month". */
export const classLabelWithUnit = (classId: string, language = currentLanguage()): string => {
  const unit = granularityOfTemplateKey(classId)
  const label = classLabel(unit ? classOfTemplateKey(classId) : classId, language)
  return unit ? `${label} · ${translatorFor(language)(`objects.${unit}`)}` : label
}

/** For lists that show each kind of period apart: the period class itself stands for years there. */
export const periodAwareClassLabel = (classId: string, language = currentLanguage()): string =>
  classLabelWithUnit(classId === classIds.period ? periodTemplateKey("year") : classId, language)

export const propertyLabel = (
  property: PropertyDefinition,
  language = currentLanguage(),
): string => {
  return isSystemProperty(property)
    ? translatorFor(language)(kindInfo(property.kind).label)
    : nameIn(propertyTexts, property, language)
}

export const optionLabel = (option: PropertyOption, language = currentLanguage()): string =>
  nameIn(optionTexts, option, language)

/** Splits the name of a level, such as "p2-🌱sprout" or "s3-★★★☆☆", into the level and its words. */
export const levelText = (name: string, { scale, level }: builtin.RatingLevel) => {
  const prefix = `${scale === "maturity" ? "p" : "s"}${level}`
  if (!name.startsWith(prefix)) return null
  return {
    prefix,
    rest: name
      .slice(prefix.length)
      .replace(/^[\s-]+/, "")
      .replace(/^\p{Extended_Pictographic}\uFE0F?\s*/u, "")
      .trimEnd(),
  }
}

/** The option's name for use in a sentence: without the level and the picture that it begins with. */
export const optionWords = (option: PropertyOption, language = currentLanguage()): string => {
  const name = optionLabel(option, language)
  const rating = builtin.ratingLevelOf(option.id)
  return (rating && levelText(name, rating)?.rest) || name
}

const kindKeyOf = (property: PropertyDefinition): MessageKey => {
  if (isSystemProperty(property)) return "objectTypes.kindBuiltin"
  const { label, severalLabel = label } = kindInfo(property.kind)
  return property.multiple ? severalLabel : label
}

export const propertyKindLabel = (
  property: PropertyDefinition,
  language = currentLanguage(),
): string => translatorFor(language)(kindKeyOf(property))

export const visibilityLabel = (
  visibility: PropertyVisibility,
  language = currentLanguage(),
): string => translatorFor(language)(`objectTypes.${visibility}`)

/** How the headings of grouped lists are written. */
export interface GroupLabels {
  readonly locale: Language
  readonly day: (day: string, today: string) => string
  readonly type: (classId: string) => string
  readonly option: (option: PropertyOption) => string
  /** For objects without a value. */
  readonly unset: (property: PropertyDefinition) => string
  readonly noTag: () => string
}

export const labelSet = (language = currentLanguage()): GroupLabels => {
  const translate = translatorFor(language)
  return {
    locale: language,
    day: (day, today) => relativeDayLabel(day, today, language),
    type: classId => classLabel(classId, language),
    option: option => optionLabel(option, language),
    unset: property => translate("objects.unset", { name: propertyLabel(property, language) }),
    noTag: () => translate("objects.noTag"),
  }
}

// Which names of note types are free: each may be used once, whatever its letter case

/**
 * Whether a type has the name. Built-in types count with their stored name and with the name that
 * people see.
 */
export const isTypeNameTaken = (name: string, exceptId?: string): boolean =>
  [...builtinClassIds, ...customClassIds()].some(
    id => id !== exceptId && [className(id), classLabel(id)].some(other => sameName(other, name)),
  )

export const freeTypeName = (base: string): string => freeName(base, name => isTypeNameTaken(name))
