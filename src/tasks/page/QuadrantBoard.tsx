/** The open tasks by importance and urgency. A task can be dragged into another quadrant. */
import { type DragEvent, type ReactNode, useMemo } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type TaskQuadrant, taskQuadrants } from "#model/tasks/taskModel.ts"
import { quadrantCells } from "#model/tasks/taskSections.ts"
import { useDropMark } from "#shared/controls/useDragReorder.ts"
import { setTaskQuadrant } from "../actions/taskWrites.ts"
import { LongRows, useFirstRows } from "../rows/LongList.tsx"
import { NewTaskRow } from "../rows/NewTaskRow.tsx"
import { TaskRow } from "../rows/TaskRow.tsx"
import { quadrantColor, quadrantLabel } from "../taskLooks.ts"
import type { SectionProps } from "./SectionLists.tsx"

/**
 * A type of its own tells tasks from other things that are dragged, such as files or text. It can
 * be read during the drag, when the data can't.
 */
const dragType = "application/x-plenk-os-task"

/**
 * Limits the links that are drawn. The heading still counts all the unsorted tasks.
 */
const unsortedLimit = 60
/** The cards of a quadrant in the first frame. The others follow a moment later. */
const cardsAtFirst = 6

/**
 * Returns the handler for one task. Only the id travels with the drag, and the cell looks up the
 * record on the drop.
 */
const dragTask = (task: ObjectRecord) => (event: DragEvent) => {
  event.dataTransfer.setData(dragType, task.id)
  event.dataTransfer.effectAllowed = "move"
}

interface CellProps {
  readonly quadrant: TaskQuadrant
  /**
   * Given separately, since the rows may be drawn only in part at first.
   */
  readonly count: number
  readonly children: ReactNode
}

/**
 * One quadrant, which is also the place to drop a task. The browser allows the drop only if
 * dragover is cancelled, so both handlers are needed: the first accepts the drag and marks the
 * cell, the second writes the change.
 */
const Cell = ({ quadrant, count, children }: CellProps) => {
  const { isMarked, setMarked, onDragLeave } = useDropMark()
  const drop = (event: DragEvent) => {
    // Comes first because a drop isn't followed by dragleave. After the early return below, the
    // mark would otherwise stay.
    setMarked(false)
    // Read from the store at the moment of the drop, so that a change made during the drag isn't
    // overlooked.
    const task = outlineStore.getState().objects.get(event.dataTransfer.getData(dragType))
    // The task may have gone since the drag began. Then nothing is written.
    if (!task) return
    event.preventDefault()
    void setTaskQuadrant(task, quadrant)
  }
  return (
    <section
      aria-label={quadrantLabel(quadrant)}
      data-quadrant={quadrant}
      data-target={isMarked ? "" : undefined}
      className="quadrant"
      // Not a variable: the cards would inherit it, which makes the board slower to draw.
      style={{ outlineColor: quadrantColor(quadrant) }}
      onDragOver={event => {
        // For a foreign drag the event isn't cancelled, so the cell neither lights up nor accepts
        // it.
        if (!event.dataTransfer.types.includes(dragType)) return
        event.preventDefault()
        // Has to fit the effectAllowed that dragTask has set, or the browser refuses the drop.
        event.dataTransfer.dropEffect = "move"
        setMarked(true)
      }}
      onDragLeave={onDragLeave}
      onDrop={drop}
    >
      <header className="quadrant-head">
        <span className="quadrant-mark" style={{ background: quadrantColor(quadrant) }} />
        <h2 className="font-medium">{quadrantLabel(quadrant)}</h2>
        <span className="truncate text-muted-foreground">{translate(`tasks.${quadrant}Hint`)}</span>
        <span className="ms-auto text-muted-foreground tabular-nums">{formatNumber(count)}</span>
      </header>
      {children}
      <NewTaskRow quadrant={quadrant} />
    </section>
  )
}

/** Open tasks without a quadrant. */
const Unsorted = ({ tasks }: Pick<SectionProps, "tasks">) => (
  <section className="mt-5 px-2.5" data-unsorted="">
    <h2 className="font-medium">
      {translate("tasks.unsorted", { count: tasks.length })}
      <span className="ms-2 text-compact font-normal text-muted-foreground">
        {translate("tasks.unsortedHint")}
      </span>
    </h2>
    <ul className="mt-2 flex flex-wrap gap-1.5">
      {useFirstRows(tasks.slice(0, unsortedLimit)).map(task => (
        <li key={task.id} draggable onDragStart={dragTask(task)} className="min-w-0">
          <ObjectLink objectId={task.id} className="unsorted-task">
            {task.title}
          </ObjectLink>
        </li>
      ))}
    </ul>
  </section>
)

/**
 * Splits the tasks into the four cells and the rest. Tasks in the rest use the same dragTask as
 * the cards, so they can be dropped on a cell in the same way. After a drop nothing is moved by
 * hand here: the board changes when new tasks come in.
 */
export const QuadrantBoard = ({ tasks, today }: SectionProps) => {
  // The split is repeated only when the list itself is replaced, not on every render.
  const { cells, unsorted } = useMemo(() => quadrantCells(tasks), [tasks])
  return (
    <>
      <div className="quadrants">
        {taskQuadrants.map(quadrant => (
          <Cell key={quadrant} quadrant={quadrant} count={cells[quadrant].length}>
            <LongRows rows={cells[quadrant]} most={cardsAtFirst}>
              {task => (
                // biome-ignore lint/a11y/noStaticElementInteractions: the task's menu does the same.
                <div key={task.id} draggable onDragStart={dragTask(task)}>
                  <TaskRow card task={task} today={today} />
                </div>
              )}
            </LongRows>
          </Cell>
        ))}
      </div>
      {unsorted.length > 0 && <Unsorted tasks={unsorted} />}
    </>
  )
}
