/**
 * What the user changes in notes, tasks and their properties, as steps of undo. Every such change
 * goes through here. What other devices, imports and the program itself change doesn't.
 */
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import { taskCompletedProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { DataChange, DataChangeKind, UndoStep } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { addStep, newStep } from "#model/store/undoSteps.ts"
import type { TaskLogChange } from "#model/tasks/taskModel.ts"
import { aliasesOf, objectsCalled } from "#model/titles/objectNames.ts"
import { type TitleConflict, titleConflicts } from "#model/titles/titleConflicts.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type RecordChange, type SaveOptions, saveChanges } from "../objects/recordChanges.ts"

/** Compares each new record with all other objects, including the changed ones. */
export const takenNames = (changes: readonly RecordChange[]): TitleConflict[] => {
  const next = outlineStore.getState().objects.edit()
  for (const { after } of changes) next.set(after.id, after)
  const objects = next.finish()
  return changes.flatMap(({ before, after }) => {
    const names = [after.title, ...aliasesOf(after)]
    const others = new Set(names.flatMap(name => objectsCalled(objects, name)))
    return titleConflicts(before, after, others)
  })
}

// What a step has changed in one object

type Fields = Readonly<Record<string, unknown>>

const [titleField, typeField] = ["title:", "type:"] as const

/** The object's properties, and beside them its title and type. */
const fieldsOf = ({ title, objectClassId, properties }: ObjectRecord): Fields => ({
  ...properties,
  [titleField]: title,
  [typeField]: objectClassId,
})

const changedFields = (before: Fields, after: Fields): string[] =>
  Object.keys({ ...before, ...after }).filter(name => !sameValue(before[name], after[name]))

/** Whether two versions of an object have the same title, type and properties. */
export const sameFields = (a: ObjectRecord, b: ObjectRecord): boolean =>
  !changedFields(fieldsOf(a), fieldsOf(b)).length

/**
 * The object with the fields that the step has changed as they are on its other side. Those that were
 * changed again since stay. Null if that are all, or if the step can only be taken as a whole.
 */
export const moveRecord = (
  record: ObjectRecord,
  from: ObjectRecord,
  to: ObjectRecord,
  isWhole: boolean,
): ObjectRecord | null => {
  const [now, left, next] = [fieldsOf(record), fieldsOf(from), fieldsOf(to)]
  const isAsLeft = (name: string) => sameValue(now[name], left[name])
  const changed = changedFields(left, next)
  const moved = changed.filter(
    name =>
      isAsLeft(name) &&
      // The time of completion belongs to the status.
      (name !== taskCompletedProperty.id || isAsLeft(taskStatusProperty.id)) &&
      // The user may have deleted the old type since.
      (name !== typeField || classDefinition(to.objectClassId)),
  )
  if (isWhole ? moved.length < changed.length : !moved.length) return null
  if (!moved.length) return record
  const {
    [titleField]: title,
    [typeField]: objectClassId,
    ...properties
  } = { ...now, ...Object.fromEntries(moved.map(name => [name, next[name]])) }
  return {
    ...record,
    title: title as string,
    objectClassId: objectClassId as string,
    properties: cleanProperties(properties),
    lastUpdated: from.lastUpdated === to.lastUpdated ? record.lastUpdated : Date.now(),
  }
}

// The steps

/** One side of a step. */
interface RecordState {
  readonly records: readonly ObjectRecord[]
  /** What brings the log of tasks to this side. */
  readonly log: readonly TaskLogChange[]
}

const recordsChange: DataChangeKind<RecordState> = {
  /** Acts at once, without waiting for the database. */
  move(from, { records, log }) {
    const { objects } = outlineStore.getState()
    const changes = records.flatMap((record, index): RecordChange[] => {
      const before = objects.get(record.id)
      if (!before || !isLive(before)) return []
      // An entry of the log belongs to the dates that were set with it.
      const after = moveRecord(before, from.records[index]!, record, log.length > 0)
      return after ? [{ before, after }] : []
    })
    if (!changes.length || takenNames(changes).length) return "noLongerFits"
    void saveChanges(changes, { log })
    return "done"
  },
}

export interface StepOptions extends SaveOptions {
  /** Changes of different objects that follow each other with the same key are one step. */
  readonly stepKey?: string | undefined
}

/** Adds the step, or joins it to the newest one if that has the same key. Returns the step in the stack. */
const pushStep = (step: UndoStep): UndoStep => {
  const state = outlineStore.getState()
  const begun = state.undoStack.at(-1)
  if (!step.mergeKey || begun?.mergeKey !== step.mergeKey) {
    outlineStore.setState(addStep(state, step))
    return step
  }
  const join = (side: "undo" | "redo"): RecordState => {
    const [first, then] = [begun, step].map(entry => entry.dataChange![side] as RecordState)
    return { records: [...first!.records, ...then!.records], log: [...first!.log, ...then!.log] }
  }
  const dataChange = { kind: recordsChange, undo: join("undo"), redo: join("redo") } as DataChange
  const joined = { ...begun, dataChange }
  outlineStore.setState({ undoStack: state.undoStack.with(-1, joined) })
  return joined
}

export const removeStep = (step: UndoStep): void =>
  outlineStore.setState(({ undoStack, redoStack }) => ({
    undoStack: undoStack.filter(entry => entry !== step),
    redoStack: redoStack.filter(entry => entry !== step),
  }))

export interface SavedStep {
  /** The written objects. */
  readonly ids: readonly string[]
  /** Null if nothing was changed or written. */
  readonly step: UndoStep | null
}

/**
 * Saves what the user has changed, as a step of undo. The step doesn't wait for the database: an
 * undo in between would take back an older deed.
 */
export const saveAsStep = async (
  changes: readonly RecordChange[],
  { stepKey, ...options }: StepOptions = {},
): Promise<SavedStep> => {
  const { log = [] } = options
  const changed = changes.filter(({ before, after }) => log.length || !sameFields(before, after))
  if (!changed.length) return { ids: await saveChanges(changes, options), step: null }
  const undo: RecordState = {
    records: changed.map(({ before }) => before),
    log: log.map(({ entry, adds }) => ({ entry, adds: !adds })),
  }
  const redo: RecordState = { records: changed.map(({ after }) => after), log }
  const step = pushStep(
    newStep({
      objectId: changed[0]!.after.id,
      time: Date.now(),
      mergeKey: stepKey ?? null,
      dataChange: { kind: recordsChange, undo, redo } as DataChange,
    }),
  )
  const ids = await saveChanges(changes, options)
  if (ids.length) return { ids, step }
  removeStep(step)
  return { ids, step: null }
}
