/** Random actions on templates: making them, and using them for new and existing notes. */
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { templateKeyOf } from "#model/objects/templateKeys.ts"
import { ownClasses } from "./classActions.ts"
import type { User } from "./user.ts"
import { dispatch, placeOf, type UserAction } from "./writingActions.ts"

/** The empty line gets the same id on every device. */
const lines: readonly BlockSpec[] = [
  { content: textToContent("What") },
  { content: [] },
  { content: textToContent("Why") },
]

/**
 * Saves the template before anything refers to its id as the default. With `isDefault` false the
 * class gets "blank", which also takes the place of a default that was set earlier.
 */
const makeTemplateFor = async ({ data, random }: User, classId: string, isDefault: boolean) => {
  const title = `Template ${random.below(1000)}`
  const record = data.newObjectRecord(title, classIds.template, { templateFor: classId })
  await data.persistNewObject(record, lines)
  await data.setDefaultTemplate(classId, isDefault ? record.id : "blank")
}

/** New notes of the class use the template from now on. */
const makeTemplate: UserAction = user => {
  const ids = [classIds.idea, classIds.dailyNote, ...ownClasses(user).map(({ id }) => id)]
  return makeTemplateFor(user, user.random.pick(ids), user.random.next() < 0.8)
}

export const makeDayTemplate = (user: User) => makeTemplateFor(user, classIds.dailyNote, true)

/**
 * Reads what this device has loaded, so templates made on other devices count as soon as they have
 * arrived, and deleted ones drop out.
 */
const templates = ({ data }: User): ObjectRecord[] =>
  [...data.outlineStore.getState().objects.values()].filter(
    object => object.objectClassId === classIds.template && object.deletedAt === undefined,
  )

/** Null if the template's text isn't on this device. */
const bodyOf = ({ data }: User, { id }: ObjectRecord, key: string) =>
  data.loadTemplateBody(key, id).catch(() => null)

const insertTemplate: UserAction = async user => {
  const found = templates(user)
  // Checked before the load, so that nothing is loaded when there is no place for the template.
  const place = placeOf(user)
  if (!found.length || !place) return
  const blocks = await bodyOf(user, user.random.pick(found), "block")
  // The caret or the open note can change while the body loads, so the place is looked up again.
  // The first one serves if there is none now.
  const { pane, id } = placeOf(user, 1) ?? place
  const step = () => blocks && dispatch(user, { type: "insertTemplate", id, blocks }, pane)
  user.act("lays in a template", step, "keepsText")
}

/** Replaces the template of a note in which nobody has written yet. */
const swapTemplate: UserAction = async user => {
  const { data, random } = user
  const { objectId, objects } = data.outlineStore.getState()
  const object = objects.get(objectId ?? "")
  if (!object) return
  const key = templateKeyOf(object.objectClassId, object.properties)
  const own = templates(user).filter(({ properties }) => properties.templateFor === key)
  if (!own.length) return
  // All bodies are loaded, though only one is laid in, because `known` needs them too. A body that
  // can't be loaded stays in the list as null, which keeps the indexes equal to those of `own`:
  // with [a, null, c] and `chosen` 1 the action ends without a change.
  const bodies = await Promise.all(own.map(each => bodyOf(user, each, key)))
  const chosen = random.below(own.length)
  const body = bodies[chosen]
  if (!body) return
  const blocks = data.withTemplateIds(object.id, key, own[chosen]!.id, body)
  const known = [...bodies.flatMap(each => (each ? [each] : [])), data.starterNotesBody]
  data.setEditing(null)
  // Names the note explicitly, because the user may have opened another one during the loads.
  const step = () =>
    dispatch(user, { type: "swapTemplate", blocks, known }, { objectId: object.id })
  user.act("begins with another template", step, "keepsText")
}

export const templateActions: readonly (readonly [UserAction, number])[] = [
  [makeTemplate, 1],
  [insertTemplate, 2],
  [swapTemplate, 1],
]
