/** The edits of a label property's options; like all class edits they return the same definition when refused. */
import { type ClassDefinition, isOfficialProperty } from "./classDefinitions.ts"
import { changeProperty, moveItemTo, sameName } from "./classEditing.ts"
import {
  isLabelProperty,
  type LabelProperty,
  type PropertyDefinition,
  type PropertyOption,
} from "./propertyKinds.ts"

/**
 * The edits below all go through here. The callback answers null for a property that is official
 * or has no options to choose from, and that null is how the edit is refused.
 */
const changeLabel = (
  definition: ClassDefinition,
  id: string,
  change: (label: LabelProperty) => PropertyDefinition,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    isLabelProperty(property) && !isOfficialProperty(property) ? change(property) : null,
  )

/** An option that does not exist clears the default. */
export const setDefaultOption = (
  definition: ClassDefinition,
  propertyId: string,
  optionId?: string | null,
): ClassDefinition =>
  changeLabel(definition, propertyId, ({ defaultOption: _replaced, ...label }) => {
    // A null, undefined or unknown id finds nothing, and since the old default was already taken
    // out above, the label then goes back without one.
    const option = label.options.find(candidate => candidate.id === optionId)
    return option ? { ...label, defaultOption: option.id } : label
  })

/**
 * Appends at the end and compares neither ids nor names with the present options;
 * `optionNameTaken` answers that separately.
 */
export const addOption = (
  definition: ClassDefinition,
  propertyId: string,
  option: PropertyOption,
): ClassDefinition =>
  changeLabel(definition, propertyId, label => ({
    ...label,
    options: [...label.options, { ...option, name: option.name.trim() }],
  }))

/**
 * The name comes after the patch so that it wins: " Done " is stored as "Done", while a blank or
 * absent name keeps the old one.
 */
export const updateOption = (
  definition: ClassDefinition,
  propertyId: string,
  optionId: string,
  patch: Partial<Omit<PropertyOption, "id">>,
): ClassDefinition =>
  changeLabel(definition, propertyId, label => ({
    ...label,
    options: label.options.map(option =>
      option.id === optionId
        ? { ...option, ...patch, name: patch.name?.trim() || option.name }
        : option,
    ),
  }))

export const moveOption = (
  definition: ClassDefinition,
  propertyId: string,
  optionId: string,
  index: number,
): ClassDefinition =>
  changeLabel(definition, propertyId, label => ({
    ...label,
    options: moveItemTo(label.options, optionId, index),
  }))

/**
 * Takes the default out and puts it back only if another option holds it. With options a and b and
 * default a, deleting a leaves b and no default; deleting b keeps a.
 */
export const deleteLabelOption = (
  definition: ClassDefinition,
  propertyId: string,
  optionId: string,
): ClassDefinition =>
  changeLabel(definition, propertyId, ({ defaultOption, ...label }) => ({
    ...label,
    options: label.options.filter(option => option.id !== optionId),
    ...(defaultOption && defaultOption !== optionId && { defaultOption }),
  }))

/**
 * Pass the id of an option being renamed as `exceptId`, or its own present name counts as taken.
 */
export const optionNameTaken = (
  property: LabelProperty,
  name: string,
  exceptId?: string,
): boolean => property.options.some(option => option.id !== exceptId && sameName(option.name, name))
