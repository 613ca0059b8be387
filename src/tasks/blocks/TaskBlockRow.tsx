/** A task inside a note. It is a draft while it is being written, and then shows the task itself. */
import { useToday } from "#model/dates/useToday.ts"
import "./taskBlocks.css"
import { ArrowUpRight, TriangleAlert } from "lucide-react"
import { type CSSProperties, type KeyboardEvent, useEffect, useRef, useState } from "react"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { handleObjectLinkClick, ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { linkedObject } from "#model/store/outlineState.ts"
import { dispatchAndFocus, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isDraftTaskBlock, isTaskClosed, taskLinkTarget } from "#model/tasks/taskModel.ts"
import { refusalReason } from "#objects/fields/refusalReason.ts"
import { titleRefusal } from "#objects/fields/takenTitle.ts"
import { deleteWithNotice } from "#outline/commands/undoNotice.ts"
import type { RowContext } from "#outline/kinds/rowKind.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { toggleTasksNow } from "../actions/ticking.ts"
import { TaskMenuButton } from "../rows/TaskMenu.tsx"
import { TaskMeta } from "../rows/TaskMeta.tsx"
import { TaskCheckbox, titleMinWidth } from "../rows/TaskRow.tsx"
import { useOccurrenceDone } from "../taskLog.ts"
import { enterTaskBlock, leaveTaskBlock, taskBlockEditStore } from "./taskBlocks.ts"
import { taskConflictStore } from "./taskConflicts.ts"

/**
 * A null or empty id gives undefined without a look into the store. The hook can therefore run on
 * every render, as React demands, even for a block that links to no task.
 */
const useTask = (id: string | null): ObjectRecord | undefined =>
  useOutlineStore(state => (id ? linkedObject(state, id) : undefined))

/** The day of the daily note that the block stands in. */
const useBlockDay = (): string | undefined => {
  const { objectId } = useOutlineContext()
  // A null day becomes undefined here, so that in other notes the day is simply left out wherever
  // it is passed on.
  return useOutlineStore(({ objects }) => dailyNoteDay(objects.get(objectId)) ?? undefined)
}

/** The checkbox that a task has instead of a bullet. */
export const TaskMarker = ({ block, markerClass, openMenu, checkboxDrag }: RowContext) => {
  // A draft has no link target yet, so there is no task: the dashed box is drawn, and the drag
  // handlers are left out, because spreading undefined adds no props.
  const task = useTask(taskLinkTarget(block.content))
  const day = useBlockDay()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys open the menu and move the selected block.
    <span className={markerClass} onContextMenu={openMenu} {...(task && checkboxDrag)}>
      {task ? (
        <TaskCheckbox task={task} day={day} />
      ) : (
        <span aria-hidden data-task-draft-box="" className="task-box border-dashed" />
      )}
    </span>
  )
}

/**
 * The task is passed in because the row has already dealt with a missing one, so the field can
 * rely on it.
 */
interface TitleFieldProps extends Pick<RowContext, "id" | "block" | "pane"> {
  readonly task: ObjectRecord
}

/**
 * The outcome of a rename is kept in refs as well as in state. The handlers for Enter and for the
 * end of editing read the refs, and so get the current value even if no render has happened since.
 */
const TitleField = ({ id, block, pane, task }: TitleFieldProps) => {
  // Holds whether the last rename failed. It keeps the field open for one more try.
  const isRefused = useRef(false)
  const [refusal, setRefusal] = useState("")
  // Narrower than a refusal: it is set only if another object has the title, and it decides what
  // Enter does.
  const isTaken = useRef(false)
  // The callback runs if the name is taken, which is how that case is told apart from other
  // failures. The local flag belongs to this call and picks the message, while the ref stays set
  // until the field gets the focus again. For a taken " Water " the message names "Water".
  const rename = async (title: string): Promise<boolean> => {
    let isNameTaken = false
    const isRenamed = await updateObjectFields(task.id, { title }, () => {
      isNameTaken = true
      isTaken.current = true
    })
    // Written on success too, so that a good title after a refused one lets the field close.
    isRefused.current = !isRenamed
    if (!isRenamed) {
      setRefusal(
        isNameTaken ? translate("tasks.renameConflict", { title: title.trim() }) : refusalReason(),
      )
    }
    return isRenamed
  }
  return (
    <InlineTextField
      autoFocus
      emoji
      keepRejectedDraft
      label={translate("objects.task")}
      value={task.title}
      onCommit={rename}
      // Enter saves the title, and then makes a new line as it does behind any other line.
      onEnter={field => {
        // With a taken title the caret goes back into the field, since a new line would lead the
        // user away from the conflict. Otherwise the split keeps the whole content, which is the
        // link to the task, in this block and starts an empty one after it.
        if (isTaken.current) field.focus()
        else dispatchAndFocus({ type: "split", id, before: block.content, after: [] }, null, pane)
      }}
      onFocus={() => {
        // Each new visit starts afresh. Without this, one taken title would keep Enter from making
        // a new line even after the title was mended.
        isTaken.current = false
      }}
      onDone={() => {
        // After a refusal the field stays, and the flag is cleared. If editing then ends again
        // without another failed rename, the field closes.
        if (!isRefused.current) leaveTaskBlock(id)
        isRefused.current = false
      }}
      errorFor={() => refusal}
      inputClassName="w-full bg-transparent outline-none"
    />
  )
}

/** The title, which a task has instead of the block's text. */
export const TaskBlockRow = ({ id, block, pane, openMenu }: RowContext) => {
  // Called for its subscription alone: the texts below come from translate, which isn't told the
  // language here.
  useLanguage()
  // Without a link target the id is empty, no task is found, and the row shows the text for a
  // missing object.
  const taskId = taskLinkTarget(block.content) ?? ""
  const task = useTask(taskId)
  const today = useToday()
  const day = useBlockDay()
  const { objectId } = useOutlineContext()
  // This is about the occurrence on the day of the daily note. A repeating task can be done for
  // that day and still be open itself.
  const isDone = useOccurrenceDone(task, day) !== null
  const isRenamed = useStateStore(taskBlockEditStore, ({ blockId }) => blockId === id)
  const isPhone = useIsPhoneWidth()
  // Runs when the row goes away or gets another block. Otherwise the store would still name the
  // block, and its title would open as a field the next time it is shown. A field that is open in
  // another block isn't touched, since leaveTaskBlock compares the ids.
  useEffect(() => () => leaveTaskBlock(id), [id])
  // This return has to stay below all hooks, whose number must not change between renders. A task
  // in the trash that is still in the store doesn't end here: it is drawn with a label instead of
  // its details.
  if (!task) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: keys open the menu on the selected block.
      <div data-task-block={taskId} className="row-text task-block" onContextMenu={openMenu}>
        <s className="text-muted-foreground">{translate("mediaBlock.objectNotFound")}</s>
      </div>
    )
  }

  // The event is stopped so that handlers further up don't act on the same key. The focused
  // element is blurred before the toggle, so its blur handlers start first.
  const toggleByKey = (event: KeyboardEvent) => {
    if (!matchesShortcut("todo", event.nativeEvent)) return
    event.preventDefault()
    event.stopPropagation()
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    toggleTasksNow([task], day)
  }
  // A deleted task looks closed, whatever its own state. Closed also wins over done: an open
  // repeating task whose occurrence is ticked gets "done", and once the series is closed it gets
  // "closed".
  const isClosed = isTaskClosed(task) || !isLive(task)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys open the menu on the selected block.
    <div
      data-task-block={task.id}
      data-state={isClosed ? "closed" : isDone ? "done" : undefined}
      className="row-text task-block"
      onContextMenu={openMenu}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the key is for the title within. */}
      <span
        className="task-block-title"
        lang={textLanguageHint(task.title)}
        style={{ "--title": titleMinWidth(task.title) } as CSSProperties}
        onKeyDown={toggleByKey}
      >
        {isRenamed ? (
          // The key isn't the title, since a new title would then draw a new
          // field, which takes the caret.
          <TitleField key={task.id} id={id} block={block} pane={pane} task={task} />
        ) : (
          <ObjectLink objectId={task.id} data-task-title="" className="task-title">
            {task.title}
          </ObjectLink>
        )}
      </span>
      {isLive(task) ? (
        <TaskMeta task={task} today={today} day={day} hideContext={objectId} below={isPhone} />
      ) : (
        <span className="task-meta">{translate("tasks.inTrash")}</span>
      )}
      <span className="task-block-actions">
        <HintTooltip label={translate("tasks.open")}>
          <ObjectLink
            objectId={task.id}
            aria-label={translate("tasks.open")}
            className="task-block-open"
          >
            <ArrowUpRight aria-hidden />
          </ObjectLink>
        </HintTooltip>
        <TaskMenuButton
          task={task}
          today={today}
          onDelete={() => deleteWithNotice({ type: "delete", ids: [id] }, pane)}
          // The field opens after the menu has given up the focus.
          onRename={() => requestAnimationFrame(() => enterTaskBlock(id))}
        />
      </span>
    </div>
  )
}

/** Shown under a draft whose title is taken or can't be a title. */
export const TaskConflictCard = ({ id, block, pane, editing }: RowContext) => {
  // There are three cases: undefined means that no conflict is known, null that the text can't be
  // a title, and an id names the object that has the title.
  const conflict = useStateStore(taskConflictStore, ({ conflicts }) => conflicts.get(id))
  const other = useOutlineStore(({ objects }) => (conflict ? objects.get(conflict) : undefined))
  const { tree } = useOutlineContext()
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const isWaitingDraft = !editing && isDraftTaskBlock(block)
  // Compared with undefined, because null is a known conflict too and must show the card.
  const isKnown = conflict !== undefined
  // The conflicts last only as long as the page, so a draft that was refused earlier has no entry
  // after a reload. It is checked again once loading is over and the caret is elsewhere. If an
  // entry is found, the store changes and the card appears.
  useEffect(() => {
    if (isWaitingDraft && !isKnown && !isLoading) {
      void import("./draftTaskBlocks.ts").then(({ showConflictAgain }) =>
        showConflictAgain(tree, id),
      )
    }
  }, [isWaitingDraft, isKnown, isLoading, tree, id])
  if (!isWaitingDraft || !isKnown) return null
  return (
    <div data-task-conflict={id} className="task-conflict">
      <TriangleAlert aria-hidden className="text-warning" />
      <div className="min-w-0 flex-1">
        <p className="font-medium">{titleRefusal(other)}</p>
        {other && <p className="text-muted-foreground">{translate("tasks.conflictHint")}</p>}
        <div className="mt-2 flex flex-wrap gap-1.5">
          {other && (
            <Button
              size="sm"
              look="outline"
              className="max-w-full"
              onClick={event => handleObjectLinkClick(other.id, null, event)}
            >
              <span className="truncate">
                {translate("tasks.openExisting", { title: other.title })}
              </span>
            </Button>
          )}
          <Button size="sm" look="outline" onClick={() => setEditing({ id, caret: "end", pane })}>
            {translate("tasks.rename")}
          </Button>
        </div>
      </div>
    </div>
  )
}
