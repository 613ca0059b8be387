/** Which names of note types are free: each may be used once, whatever its letter case. */

import { builtinClassIds } from "#model/objects/builtinClasses.ts"
import { freeName, sameName } from "#model/objects/classEditing.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { className, customClassIds } from "#model/objects/classRegistry.ts"

/** Built-in types count under their stored name and under the one that people see. */
export const isTypeNameTaken = (name: string, exceptId?: string): boolean =>
  [...builtinClassIds, ...customClassIds()].some(
    id => id !== exceptId && [className(id), classLabel(id)].some(other => sameName(other, name)),
  )

export const freeTypeName = (base: string): string => freeName(base, name => isTypeNameTaken(name))
