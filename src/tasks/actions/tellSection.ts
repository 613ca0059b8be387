/** Which section the tasks page shows, and where a new task is that isn't listed there. */
import { getRouter, navigateToHref } from "#core/navigation/routes/router.ts"
import { queryValue } from "#core/navigation/routes/routes.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { sectionCount, type TaskSection, taskSections } from "#model/tasks/taskSections.ts"
import { announce } from "#shared/lib/announce.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { doAgain } from "./taskWrites.ts"

/** Null on other pages. */
export const shownSection = (): TaskSection | null => {
  const { pathname, query } = getRouter().state.location
  if (pathname !== "/tasks") return null
  const shown = queryValue(query, "s")
  return taskSections.find(each => each === shown) ?? "today"
}

const isInSight = ({ id }: ObjectRecord): boolean => {
  const row = document.querySelector(`[data-tasks-section] [data-task-row="${id}"]`)
  const { top = 0, bottom = 0 } = row?.getBoundingClientRect() ?? {}
  return bottom > 0 && top < innerHeight
}

/** Says that there is a new task, and shows where if it isn't in the list on the screen. */
export const tellSection = (task: ObjectRecord): void => {
  const shown = shownSection()
  const countIn = (section: TaskSection) => sectionCount([task], section, todayString(), [])
  const added = translate("tasks.added", { title: task.title })
  if (!shown) {
    announce(added)
    return
  }
  // Sections without a count list every open task.
  if (shown !== "done" && countIn(shown) !== 0) {
    // In a long list it may stand below the screen, and nothing would be seen to happen.
    const tell = () =>
      isInSight(task) ? announce(added) : showToast(added, { id: "task-section" })
    requestAnimationFrame(() => setTimeout(tell))
    return
  }
  const home = taskSections.find(countIn) ?? "all"
  showToast(
    translate("tasks.isInSection", {
      title: task.title,
      section: translate(`tasks.section_${home}`),
    }),
    {
      id: "task-section",
      action: {
        label: translate("batchTrash.open"),
        run: () => navigateToHref(`/tasks?s=${home}`),
      },
    },
  )
}

/** Opens a done task once more, for event handlers. */
export const doAgainNow = async (task: ObjectRecord, planned: ObjectProperties): Promise<void> => {
  await doAgain(task, planned).catch(toastFailure)
  const opened = outlineStore.getState().objects.get(task.id)
  if (opened) tellSection(opened)
}
