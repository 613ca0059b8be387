/** The dates and the repeat rule of a task have editors that the tasks themselves bring along. */
import type { ComponentType } from "react"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"

interface EditorProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

interface TaskPropertyEditors {
  readonly taskDate?: ComponentType<EditorProps>
  readonly taskCompleted?: ComponentType<EditorProps>
  readonly taskRepeat?: ComponentType<Pick<EditorProps, "object">>
}

const keys: ReadonlyMap<string, keyof TaskPropertyEditors> = new Map([
  [taskDateProperty.id, "taskDate"],
  [taskDeadlineProperty.id, "taskDate"],
  [taskCompletedProperty.id, "taskCompleted"],
  [taskRepeatProperty.id, "taskRepeat"],
])

export const taskPropertyEditorKey = (propertyId: string): keyof TaskPropertyEditors | null =>
  keys.get(propertyId) ?? null

/** Filled by start-up, once; a property whose editor is missing is not shown. */
export let taskPropertyRenderers: TaskPropertyEditors = {}

export const registerTaskPropertyEditors = (editors: TaskPropertyEditors): void => {
  taskPropertyRenderers = editors
}
