/** Random actions on the types of notes: their properties and values. */
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { addProperty, deleteClassProperty } from "#model/objects/classEditing.ts"
import { isSystemProperty } from "#model/objects/propertyKinds.ts"
import { notesOf, short, writeFields } from "./noteActions.ts"
import type { User } from "./user.ts"
import { wordsIn } from "./wordLives.ts"
import type { UserAction } from "./writingActions.ts"

/**
 * Sorted by id, so that a random pick depends on which classes there are and not on the order in
 * which the store holds them.
 */
export const ownClasses = ({ data }: User): ClassDefinition[] =>
  [...data.storedClassesStore.getState().stored.values()].sort((a, b) => (a.id < b.id ? -1 : 1))

/**
 * Undefined while there is no class. The callers then do nothing, and the action counts as done.
 */
const pickClass = (user: User): ClassDefinition | undefined => {
  const classes = ownClasses(user)
  return classes.length ? user.random.pick(classes) : undefined
}

const ownProperties = ({ properties }: ClassDefinition) =>
  properties.filter(property => !isSystemProperty(property))

/**
 * The limit counts the classes that this page shows, so devices that create some at the same time
 * can together exceed three.
 */
const createClass: UserAction = async user => {
  if (ownClasses(user).length < 3) await user.data.createClass(`Kind ${user.random.below(1000)}`)
}

const addField: UserAction = async user => {
  const definition = pickClass(user)
  if (!definition) return
  const { data, lives, name } = user
  const word = lives.create(name)
  lives.tell([word], `${name} adds a property to ${short(definition.id)}`)
  // Builds on the definition that `editClass` hands over, as the one picked above may have changed
  // by then.
  const isSaved = await data.editClass(definition.id, now =>
    addProperty(now, crypto.randomUUID(), "text", `Field ${word}`),
  )
  if (!isSaved) lives.letGo([word], "the property was refused")
}

/** The values in all notes are deleted with the property; the user was asked. */
const removeField: UserAction = async user => {
  const definition = pickClass(user)
  const fields = definition ? ownProperties(definition) : []
  // One own property is left in place: with two, either can go, with one, nothing happens.
  if (!definition || fields.length < 2) return
  const { data, lives, name, random } = user
  const field = random.pick(fields)
  const rows = await data.syncDatabase.getAll<{ properties: string }>(
    "SELECT properties FROM objects WHERE class_id = ?",
    [definition.id],
  )
  // Read before the deletion, while the values can still be found. A note without a value gives
  // undefined, which becomes null in the JSON below and adds no text.
  const values = rows.map(({ properties }) => JSON.parse(properties)[field.id])
  lives.letGo(wordsIn(JSON.stringify([field, values])), `${name} deletes the property`)
  const cleanup = { type: "removeProperty", propertyId: field.id } as const
  await user.act("deletes a property", () =>
    data.editClass(definition.id, now => deleteClassProperty(now, field.id), { cleanup }),
  )
}

const writeValue: UserAction = async user => {
  const classes = new Map(ownClasses(user).map(definition => [definition.id, definition]))
  const notes = notesOf(user).filter(({ objectClassId }) => classes.has(objectClassId))
  if (!notes.length) return
  const { id, objectClassId } = user.random.pick(notes)
  // The filter above let through only notes whose class is in the map, so this lookup finds one.
  const fields = ownProperties(classes.get(objectClassId)!)
  if (!fields.length) return
  const field = user.random.pick(fields)
  await writeFields(user, "fills in a property", id, word => ({
    properties: { [field.id]: `value ${word}` },
  }))
}

const changeClass: UserAction = async user => {
  const { data, random } = user
  const notes = notesOf(user).filter(({ objectClassId }) => data.isNoteClass(objectClassId))
  if (!notes.length) return
  const objectClassId = random.pick(data.noteClasses())
  await data.updateObjectFields(random.pick(notes).id, { objectClassId })
}

/** Refused while any note has the class. */
const removeClass: UserAction = async user => {
  const { data, lives, name } = user
  const definition = pickClass(user)
  if (!definition) return
  lives.report(`${name} deletes the class ${short(definition.id)}`)
  // The words are let go only after the deletion has succeeded, since a refused one leaves the
  // class and its texts in place.
  if (await data.removeClass(definition.id)) {
    lives.letGo(wordsIn(JSON.stringify(definition)), `${name} deletes the class`)
  }
}

/**
 * The numbers are relative weights within the joined list of all user actions: `writeValue` comes
 * up six times as often as `removeField`. Actions are left out by their function names, so
 * renaming one changes what `without` has to contain.
 */
export const classActions: readonly (readonly [UserAction, number])[] = [
  [createClass, 2],
  [addField, 3],
  [removeField, 1],
  [writeValue, 6],
  [changeClass, 3],
  [removeClass, 1],
]
