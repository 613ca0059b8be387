/*
 * Turns what was understood of a typed task into labelled chips, one for each part that is
 * present, so input without any parts gives an empty list. The order of the checks is the order of
 * the chips.
 */
import type { DateValue } from "#model/dates/dateValue.ts"
import { translate } from "#model/i18n/translate.ts"
import type { RepeatRule } from "#model/tasks/repeatRules.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { quadrantLabel } from "../rows/taskLooks.ts"
import { taskDateLabel } from "../taskLabels.ts"

/** What was understood of a task that somebody types. */
export interface TypedTaskParts {
  readonly date?: DateValue
  readonly deadline?: DateValue
  readonly repeat?: RepeatRule
  readonly quadrant?: TaskQuadrant
}

export interface TaskPreviewChip {
  readonly kind: "date" | "time" | "deadline" | "repeat" | "quadrant"
  readonly label: string
}

/** The same in words, in the order in which it is shown. */
export const taskPreviewChips = (
  { date, deadline, repeat, quadrant }: TypedTaskParts,
  today: string,
): TaskPreviewChip[] => {
  const chips: TaskPreviewChip[] = []
  // A date makes one chip, never two: with a time its kind becomes "time", and the label still
  // comes from the whole date.
  if (date) chips.push({ kind: date.time ? "time" : "date", label: taskDateLabel(date, today) })
  if (deadline) {
    const label = translate("tasks.due", { date: taskDateLabel(deadline, today) })
    chips.push({ kind: "deadline", label })
  }
  // Without a date, the rule is described as if it began today.
  if (repeat) chips.push({ kind: "repeat", label: describeRepeat(repeat, date?.day ?? today) })
  if (quadrant) chips.push({ kind: "quadrant", label: quadrantLabel(quadrant) })
  return chips
}
