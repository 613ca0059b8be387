/** Whether the dialog for new tasks is open, and with which properties its tasks begin. */
import { currentNote } from "#core/navigation/notes/currentNote.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { sectionDefaults } from "#model/tasks/taskSections.ts"
import { shownSection } from "../actions/tellSection.ts"

interface QuickAddState {
  readonly open: boolean
  /** The notes to which the new task will belong. */
  readonly context: readonly string[]
  readonly defaults: ObjectProperties
}

export const quickAddStore = createStateStore<QuickAddState>({
  open: false,
  context: [],
  defaults: {},
})

const neverContext: ReadonlySet<string> = new Set([
  classIds.dailyNote,
  classIds.period,
  classIds.task,
  classIds.tag,
  classIds.template,
])

/**
 * On the tasks page, a new task goes into the section that is shown. On other pages it
 * belongs to the note in view.
 */
export const openQuickAdd = (): void => {
  const section = shownSection()
  if (section) {
    const defaults = sectionDefaults(section, todayString())
    quickAddStore.setState({ open: true, context: [], defaults })
    return
  }
  const note = currentNote()
  const context = note && !neverContext.has(note.objectClassId) ? [note.id] : []
  quickAddStore.setState({ open: true, context, defaults: {} })
}

export const closeQuickAdd = (): void => quickAddStore.setState({ open: false })
