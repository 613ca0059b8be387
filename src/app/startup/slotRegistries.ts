import type { FunctionComponent } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { registerPageSlots } from "#objects/page/PageSlots.tsx"
import { registerTaskPropertyEditors } from "#objects/properties/taskPropertyEditors.ts"
import { JournalTimeNav } from "#tasks/journal/JournalTimeNav.tsx"

/** For sections of the first note that nobody has to see before they can write. */
const section = <Props>(loader: () => Promise<FunctionComponent<Props>>) =>
  lazyComponentKeepLoaded(loader, undefined, { soon: true })

const fillPageSlots = () =>
  registerPageSlots({
    timeNav: JournalTimeNav,
    dayTasks: section(async () => (await import("#tasks/day/DayTasks.tsx")).DayTasks),
    taskCheckbox: section(async () => (await import("#tasks/rows/TaskCheckbox.tsx")).TaskCheckbox),
  })

const TaskDateField = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskDateField.tsx")).TaskDateField,
)
const TaskRepeatField = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskRepeatField.tsx")).TaskRepeatField,
)
const TaskCompletedValue = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskRepeatField.tsx")).TaskCompletedValue,
)

const fillTaskPropertyEditors = () =>
  registerTaskPropertyEditors({
    taskDate: TaskDateField,
    taskRepeat: TaskRepeatField,
    taskCompleted: TaskCompletedValue,
  })

/**
 * The note page, its outline, menus and the insertion of files know nothing of tasks, queries or
 * drawings: those register what they add. The tables are filled once, in this order, before the
 * application is drawn; an empty one means that there is nothing to add.
 */
const registrations: readonly (() => void)[] = [fillPageSlots, fillTaskPropertyEditors]

export const fillSlotRegistries = (): void => {
  for (const register of registrations) register()
}
