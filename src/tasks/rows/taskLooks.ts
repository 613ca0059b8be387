/** The icons, colours and names of statuses and quadrants. */
import {
  ArrowRight,
  CircleCheck,
  CircleDot,
  CircleX,
  Hourglass,
  Inbox,
  type LucideIcon,
  Telescope,
} from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskQuadrantProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import { optionLabel } from "#model/objects/classLabels.ts"
import { classProperties } from "#model/objects/classRegistry.ts"
import type { LabelProperty, PropertyOption } from "#model/objects/propertyKinds.ts"
import type { TaskQuadrant, TaskStatus } from "#model/tasks/taskModel.ts"

/**
 * Gives statuses and quadrants their icons, colours and names. Icons come from this fixed table,
 * whose type demands an entry for each status and for the inbox. Names, and the option that
 * carries a status's look, go through optionOf, which prefers the task class in the registry to
 * the built-in property.
 */
export const statusIcons: Readonly<Record<TaskStatus | "inbox", LucideIcon>> = {
  inbox: Inbox,
  next: ArrowRight,
  doing: CircleDot,
  waiting: Hourglass,
  someday: Telescope,
  done: CircleCheck,
  dropped: CircleX,
}

/** As CSS colours, for edges, swatches and tints. */
export const quadrantColor = (quadrant: TaskQuadrant | null): string =>
  `var(--quadrant-${(quadrant ?? "q4").slice(1)})`

/** As the user named and coloured it. */
const optionOf = (property: LabelProperty, id: string): PropertyOption => {
  // The registry is asked on each call, so nothing here has to be refreshed when the class
  // changes.
  const own = classProperties(classIds.task).find(other => other.id === property.id)
  const isWanted = (option: PropertyOption) => option.id === id
  // The built-in option steps in if the class lacks the property, its options or this id. The id
  // must therefore be one of the built-in ones.
  return own?.options?.find(isWanted) ?? property.options.find(isWanted)!
}

export const statusOption = (status: TaskStatus): PropertyOption =>
  optionOf(taskStatusProperty, status)

export const statusLabel = (status: TaskStatus | null): string =>
  status ? optionLabel(statusOption(status)) : translate("tasks.noStatus")

export const quadrantLabel = (quadrant: TaskQuadrant): string =>
  optionLabel(optionOf(taskQuadrantProperty, quadrant))
