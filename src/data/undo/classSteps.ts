/**
 * What the user changes in types of notes, as steps of undo. Undoing a change leaves alone what other
 * devices have changed in the type since.
 */
import type { BlockSpec } from "#model/blocks/block.ts"
import {
  type ClassDefinition,
  isOfficialProperty,
  newCustomClass,
} from "#model/objects/classDefinitions.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { applyPropertyMigration, type PropertyMigration } from "#model/objects/propertyValues.ts"
import type { DataChangeKind, StepAnswer, UndoStep } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { addDataStep, waitForStep } from "#model/store/undo.ts"
import { mergeValue, sameValue } from "#shared/lib/sameValue.ts"
import { deleteClass, migratedNotes, persistClass } from "../objects/classes.ts"
import { persistNewObject } from "../objects/createObject.ts"
import { type RecordChange, saveChanges, showSaveFailure } from "../objects/recordChanges.ts"
import {
  defaultTemplates,
  loadTemplateBody,
  ownTemplates,
  setDefaultTemplate,
} from "../objects/templateChoice.ts"
import { moveRecord, removeStep } from "./recordSteps.ts"

// Which type a step has changed

const typeMark = "type:"

/** The id of the type if the step, which has this `objectId`, changes a type. */
export const classOfStep = (objectId: string): string | null =>
  objectId.startsWith(typeMark) ? objectId.slice(typeMark.length) : null

// The steps

interface TemplateCopy {
  readonly record: ObjectRecord
  readonly specs: readonly BlockSpec[]
}

/** One side of a step. */
interface ClassState {
  readonly classId: string
  /** Undefined where the type doesn't exist. */
  readonly definition?: ClassDefinition | undefined
  /** The notes whose values change with the definition. */
  readonly notes?: readonly ObjectRecord[]
  /** All templates of the type, which are deleted with it. */
  readonly templates?: readonly TemplateCopy[]
}

const notesOn = (changes: readonly RecordChange[], side: keyof RecordChange) => ({
  notes: changes.map(change => change[side]),
})

/** Whether other devices have given notes a value for a property or an option that `next` lacks. */
const losesValues = (
  now: ClassDefinition,
  next: ClassDefinition,
  changes: readonly RecordChange[],
): boolean => {
  const losses = now.properties.flatMap((property): PropertyMigration[] => {
    const { id: propertyId, options = [] } = property
    // Their values stay in the notes, and show again with the property.
    if (isOfficialProperty(property)) return []
    const kept = next.properties.find(({ id }) => id === propertyId)
    if (!kept) return [{ type: "removeProperty", propertyId }]
    const gone = options.filter(({ id }) => !kept.options?.some(option => option.id === id))
    return gone.map(({ id }) => ({ type: "removeOption", propertyId, optionId: id }))
  })
  if (!losses.length) return false
  const changed = new Map(changes.map(({ after }) => [after.id, after]))
  return [...outlineStore.getState().objects.values()].some(note => {
    if (note.objectClassId !== now.id || !isLive(note)) return false
    const { properties } = changed.get(note.id) ?? note
    return losses.some(loss => applyPropertyMigration(properties, loss))
  })
}

const moveDefinition = (
  from: ClassState,
  to: ClassState,
  sides: Readonly<Record<"now" | "left" | "next", ClassDefinition>>,
): StepAnswer<ClassState> => {
  const { now, left, next } = sides
  const definition = mergeValue(left, now, next, "now") as ClassDefinition
  const { objects } = outlineStore.getState()
  const changes = (to.notes ?? []).flatMap((note, index): RecordChange[] => {
    const before = objects.get(note.id)
    const after = before && moveRecord(before, from.notes![index]!, note, false)
    return after ? [{ before, after }] : []
  })
  const isDone = sameValue(definition, now) && !changes.length
  if (isDone || losesValues(now, definition, changes)) return "noLongerFits"
  void persistClass(definition)
  if (changes.length) void saveChanges(changes)
  return "done"
}

/** Brings a deleted type back, with copies of its templates. */
const restoreClass = (
  from: ClassState,
  to: ClassState,
  definition: ClassDefinition,
): StepAnswer<ClassState> => {
  const { id: classId } = definition
  void persistClass(definition)
  const usual = defaultTemplates.get().get(classId)
  const templates = (to.templates ?? []).map(({ record, specs }) => {
    const copy = { ...record, id: crypto.randomUUID() }
    persistNewObject(copy, specs).catch(showSaveFailure)
    if (record.id === usual) void setDefaultTemplate(classId, copy.id)
    return { record: copy, specs }
  })
  return { from, to: { ...to, templates } }
}

const classChange: DataChangeKind<ClassState> = {
  move(from, to) {
    const now = classDefinition(to.classId)
    const [left, next] = [from.definition, to.definition]
    if (!now) return next && !left ? restoreClass(from, to, next) : "noLongerFits"
    if (next) return left ? moveDefinition(from, to, { now, left, next }) : "noLongerFits"
    const known = new Set(from.templates?.map(({ record }) => record.id))
    const isAsLeft =
      sameValue(now, left) && ownTemplates(now.id).every(template => known.has(template.id))
    return isAsLeft ? deleteClass(now.id).then(() => "done") : "noLongerFits"
  },
}

const pushStep = (undo: ClassState, redo: ClassState): UndoStep =>
  addDataStep(typeMark + redo.classId, { kind: classChange, undo, redo })

// The user's changes

export type ClassEdit = (definition: ClassDefinition) => ClassDefinition

interface ClassEditOptions {
  /** How to change the values that the notes have. */
  readonly cleanup?: PropertyMigration | undefined
  /** Values of notes that belong to the same step. */
  readonly changes?: readonly RecordChange[]
}

/** Edits the newest definition of one of the user's classes. False when nothing was written. */
export const editClass = async (
  classId: string,
  edit: ClassEdit,
  { cleanup, changes = [] }: ClassEditOptions = {},
): Promise<boolean> => {
  const before = classDefinition(classId)
  if (!before?.custom) return false
  const after = edit(before)
  if (sameValue(after, before)) return false
  const notes = cleanup ? migratedNotes(classId, cleanup) : changes
  const step = pushStep(
    { classId, definition: before, ...notesOn(notes, "before") },
    { classId, definition: after, ...notesOn(notes, "after") },
  )
  const writing = persistClass(after, cleanup)
  if (changes.length) void saveChanges(changes)
  const isWritten = await writing
  if (!isWritten) removeStep(step)
  return isWritten
}

export const createClass = async (name: string): Promise<ClassDefinition | undefined> => {
  const definition = newCustomClass(crypto.randomUUID(), name, Date.now())
  const { id: classId } = definition
  const step = pushStep({ classId }, { classId, definition })
  if (await persistClass(definition)) return definition
  removeStep(step)
  return undefined
}

export const renameClass = (classId: string, name: string): Promise<boolean> =>
  editClass(classId, now => ({ ...now, name: name.trim() }))

/** Refused while an object or a database uses the class. Its templates go with it. */
export const removeClass = (classId: string): Promise<boolean> =>
  waitForStep(removeWithTemplates(classId))

const removeWithTemplates = async (classId: string): Promise<boolean> => {
  const definition = classDefinition(classId)
  try {
    const templates = await Promise.all(
      ownTemplates(classId).map(async record => ({
        record,
        specs: await loadTemplateBody(classId, record.id),
      })),
    )
    await deleteClass(classId)
    if (definition) pushStep({ classId, definition, templates }, { classId })
    return true
  } catch (error) {
    showSaveFailure(error)
    return false
  }
}
