import { settingsClasses } from "#model/objects/builtinClasses.ts"
import { customClassIds, hasNotes } from "#model/objects/classRegistry.ts"
import { templateKeysOf } from "#model/objects/templateKeys.ts"

/** What there can be templates for: the types of notes, and each kind of period. */
export const allTemplateKeys = (): string[] =>
  [...settingsClasses, ...customClassIds()].filter(hasNotes).flatMap(templateKeysOf)
