/**
 * The edits of the class editor. Each returns the new definition, or the same one when the edit is not
 * allowed or changes nothing.
 */
import { clamp } from "#shared/lib/clamp.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import { classIds } from "./builtinClasses.ts"
import {
  type ClassDefinition,
  isOfficialProperty,
  sharedBuiltinProperties,
} from "./classDefinitions.ts"
import {
  isLabelProperty,
  isObjectProperty,
  isSystemProperty,
  kindInfo,
  type LabelProperty,
  type PropertyDefinition,
  type PropertyKind,
  type PropertyOption,
  type PropertyVisibility,
} from "./propertyKinds.ts"

/**
 * Gives the first property with the id, or undefined; ids are taken to be unique within a class.
 */
const propertyOf = (definition: ClassDefinition, id: string): PropertyDefinition | undefined =>
  definition.properties.find(property => property.id === id)

/**
 * Makes a new object on each call, so callers must hand back the old definition themselves when
 * nothing has changed.
 */
const withProperties = (
  definition: ClassDefinition,
  properties: readonly PropertyDefinition[],
): ClassDefinition => ({ ...definition, properties })

/** Changes one property. Nothing changes if `change` returns null. */
const changeProperty = (
  definition: ClassDefinition,
  id: string,
  change: (property: PropertyDefinition) => PropertyDefinition | null,
): ClassDefinition => {
  const property = propertyOf(definition, id)
  const changed = property && change(property)
  // An unknown id and a refused change both end here. Callers can compare by reference to see
  // whether an edit took effect.
  if (!changed) return definition
  return withProperties(
    definition,
    definition.properties.map(other => (other === property ? changed : other)),
  )
}

/** Moves an item to an index, which counts the list without the item. */
const moveItemTo = <T extends { readonly id: string }>(
  items: readonly T[],
  id: string,
  index: number,
): readonly T[] => {
  const item = items.find(candidate => candidate.id === id)
  if (!item) return items
  const rest = items.filter(candidate => candidate !== item)
  // The index refers to `rest`, so moving "a" of a, b, c to index 1 gives b, a, c. Indexes past
  // either end are clamped: 99 puts the item last.
  return rest.toSpliced(clamp(index, 0, rest.length), 0, item)
}

/**
 * Ignores letter case and outer spaces, so " RECIPE " equals "Recipe"; spaces inside the name
 * still count.
 */
export const sameName = (a: string, b: string): boolean =>
  a.trim().toLowerCase() === b.trim().toLowerCase()

/**
 * Pass the property's own id as `exceptId` when renaming, or its present name would count as a
 * duplicate.
 */
export const propertyNameIssue = (
  definition: ClassDefinition,
  name: string,
  exceptId?: string,
): "empty" | "duplicate" | null => {
  if (name.trim() === "") return "empty"
  // System properties take up no name here, whereas added built-in ones count with their stored
  // name.
  const isTaken = definition.properties.some(
    property =>
      property.id !== exceptId && !isSystemProperty(property) && sameName(property.name, name),
  )
  return isTaken ? "duplicate" : null
}

/** The name itself, or with the first free number: "Recipe 2". */
export const freeName = (name: string, isTaken: (name: string) => boolean): string => {
  let free = name
  // The number goes onto the original name, not onto the last attempt: with "Recipe" and "Recipe
  // 2" taken, the result is "Recipe 3". The loop ends only once `isTaken` answers false.
  for (let n = 2; isTaken(free); n++) free = `${name} ${n}`
  return free
}

/**
 * An empty name is an issue as well, so it also gets a number instead of being returned as it is.
 */
export const uniquePropertyName = (definition: ClassDefinition, name: string): string =>
  freeName(name, free => propertyNameIssue(definition, free) !== null)

/**
 * Neither the id nor the name is checked for duplicates; `propertyNameIssue` and
 * `uniquePropertyName` are there for the name.
 */
export const addProperty = (
  definition: ClassDefinition,
  id: string,
  kind: PropertyKind,
  name: string,
  multiple = false,
  targetClassId: string = classIds.page,
): ClassDefinition => {
  const property: PropertyDefinition = { id, kind, name: name.trim(), visibility: "always" }
  // Spreading false adds no keys, so a number property gets neither `multiple` nor `options`,
  // while a label starts with an empty option list.
  const own = {
    ...(isLabelProperty(property) && { multiple, options: [] }),
    ...(isObjectProperty(property) && { multiple, targetClassId }),
  }
  return withProperties(definition, [...definition.properties, { ...property, ...own }])
}

/**
 * Trims the name but accepts a blank or duplicate one; `propertyNameIssue` is the check for those.
 */
export const renameProperty = (
  definition: ClassDefinition,
  id: string,
  name: string,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    isSystemProperty(property) || isOfficialProperty(property)
      ? null
      : { ...property, name: name.trim() },
  )

/**
 * Open to system and built-in properties too, since visibility is a matter of display and leaves
 * name and kind alone.
 */
export const setPropertyVisibility = (
  definition: ClassDefinition,
  id: string,
  visibility: PropertyVisibility,
): ClassDefinition => changeProperty(definition, id, property => ({ ...property, visibility }))

export const movePropertyTo = (
  definition: ClassDefinition,
  id: string,
  index: number,
): ClassDefinition => {
  const properties = moveItemTo(definition.properties, id, index)
  // `moveItemTo` returns the very same array for an unknown id, which is how a move that cannot
  // happen keeps the old definition.
  return properties === definition.properties ? definition : withProperties(definition, properties)
}

export const movePropertyBeside = (
  definition: ClassDefinition,
  id: string,
  otherId: string,
  after: boolean,
): ClassDefinition => {
  const moved = reorderIds(definition.properties, property => property.id, id, otherId, after)
  // A property moved beside itself comes back as the same array, so the definition stays the same
  // as well.
  return moved === definition.properties ? definition : withProperties(definition, moved)
}

/**
 * Stricter than the conditions for renaming and deleting: the class must be custom and the
 * property not locked.
 */
export const isEditableProperty = (
  definition: ClassDefinition,
  property: PropertyDefinition,
): boolean =>
  definition.custom &&
  !isSystemProperty(property) &&
  !isOfficialProperty(property) &&
  !property.locked

export const allowedKindChanges = (
  definition: ClassDefinition,
  property: PropertyDefinition,
): readonly PropertyKind[] =>
  isEditableProperty(definition, property) ? kindInfo(property.kind).changeTo : []

/**
 * The empty list for a property that isn't editable refuses every kind. Only the definition
 * changes here; values stored in objects need a migration of their own.
 */
export const changePropertyKind = (
  definition: ClassDefinition,
  id: string,
  kind: PropertyKind,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    allowedKindChanges(definition, property).includes(kind) ? { ...property, kind } : null,
  )

/**
 * Checks nothing, so callers decide first whether the property may go.
 */
const withoutProperty = (definition: ClassDefinition, id: string): ClassDefinition =>
  withProperties(
    definition,
    definition.properties.filter(property => property.id !== id),
  )

/**
 * Built-in properties are refused here, even in a custom class; they leave through
 * `removeBuiltinProperty`.
 */
export const deleteClassProperty = (definition: ClassDefinition, id: string): ClassDefinition => {
  const property = propertyOf(definition, id)
  return !property || isSystemProperty(property) || isOfficialProperty(property)
    ? definition
    : withoutProperty(definition, id)
}

/** The shared built-in properties that a custom class does not have yet. */
export const addableBuiltinProperties = (
  definition: ClassDefinition,
): readonly PropertyDefinition[] =>
  definition.custom
    ? sharedBuiltinProperties.filter(property => !propertyOf(definition, property.id))
    : []

export const addBuiltinProperty = (definition: ClassDefinition, id: string): ClassDefinition => {
  // Searching the addable ones covers three refusals at once: a built-in class, a property that
  // the class already has, and an id that isn't shared.
  const property = addableBuiltinProperties(definition).find(addable => addable.id === id)
  return property ? withProperties(definition, [...definition.properties, property]) : definition
}

/**
 * Takes only built-in properties of custom classes, so the user's own ones are not removed through
 * it.
 */
export const removeBuiltinProperty = (definition: ClassDefinition, id: string): ClassDefinition => {
  const property = propertyOf(definition, id)
  return definition.custom && property && isOfficialProperty(property)
    ? withoutProperty(definition, id)
    : definition
}

/**
 * A kind without a `severalLabel` cannot hold several values and is refused.
 */
export const setPropertyMultiple = (
  definition: ClassDefinition,
  id: string,
  multiple: boolean,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    kindInfo(property.kind).severalLabel && !isOfficialProperty(property)
      ? { ...property, multiple }
      : null,
  )

/**
 * `propertyTargets` reads `anyClass` and a filled `targetClassIds` first, so the new target counts
 * there only when neither is set.
 */
export const setTargetClass = (
  definition: ClassDefinition,
  id: string,
  targetClassId: string,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    isObjectProperty(property) ? { ...property, targetClassId } : null,
  )

/** Puts a copy right after the property; a copied label gets options of its own. */
export const duplicateProperty = (
  definition: ClassDefinition,
  id: string,
  newId: string,
  name: string,
  newOptionId: () => string,
): ClassDefinition => {
  const at = definition.properties.findIndex(property => property.id === id)
  // For an unknown id `at` is -1, which reads undefined and is refused by the next check.
  const property = definition.properties[at]
  if (!property || !isEditableProperty(definition, property)) return definition
  // The original still holds its name, so a blank `name` for a copy of "Kind" leads to "Kind 2".
  const copy = {
    ...property,
    id: newId,
    name: uniquePropertyName(definition, name.trim() || property.name),
  }
  if (!isLabelProperty(property)) {
    return withProperties(definition, definition.properties.toSpliced(at + 1, 0, copy))
  }
  // Fresh ids keep the options of the two labels apart. `newOptionId` is called once per option,
  // in list order.
  const options = property.options.map(option => ({ ...option, id: newOptionId() }))
  // The default is carried over by position, because the ids differ: if the second option is the
  // default, the copy's default is its own second option.
  const preselected = property.options.findIndex(option => option.id === property.defaultOption)
  // The old default has to go first; otherwise a copy without a matching option would keep an id
  // from the original.
  const { defaultOption: _replaced, ...label } = copy
  const labelCopy = {
    ...label,
    options,
    ...(preselected >= 0 && { defaultOption: options[preselected]!.id }),
  }
  return withProperties(definition, definition.properties.toSpliced(at + 1, 0, labelCopy))
}

// The options of a label property

const changeLabel = (
  definition: ClassDefinition,
  id: string,
  change: (label: LabelProperty) => PropertyDefinition,
): ClassDefinition =>
  changeProperty(definition, id, property =>
    isLabelProperty(property) && !isOfficialProperty(property) ? change(property) : null,
  )

/** Sets the default option of a label, or removes it if the option doesn't exist. */
export const setDefaultOption = (
  definition: ClassDefinition,
  propertyId: string,
  optionId?: string | null,
): ClassDefinition =>
  changeLabel(definition, propertyId, ({ defaultOption: _replaced, ...label }) => {
    // The old default was already taken out of `label`, so null or an unknown id leaves no
    // `defaultOption` key at all.
    const option = label.options.find(candidate => candidate.id === optionId)
    return option ? { ...label, defaultOption: option.id } : label
  })

/**
 * Trims the name only; `optionNameTaken` tells beforehand whether it is in use.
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
 * `name` comes after the patch so that a blank one cannot win: name " " with color "lime"
 * recolours "Soup" and keeps its name. The id cannot be patched.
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

/**
 * The default is held by id, so it stays with its option wherever that moves.
 */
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
 * Drops the default together with its option, so that it never points at the option just deleted;
 * any other default is kept.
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
 * With `exceptId`, an option may keep its own name while it is being edited.
 */
export const optionNameTaken = (
  property: LabelProperty,
  name: string,
  exceptId?: string,
): boolean => property.options.some(option => option.id !== exceptId && sameName(option.name, name))
