import "./taskRows.css"
import { Plus } from "lucide-react"
import { type ComponentProps, type KeyboardEvent, useEffect, useRef, useState } from "react"
import { handleObjectLinkClick } from "#core/navigation/links/linkClicks.tsx"
import { createTitled } from "#data/objects/byTitle.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskQuadrantProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { isDoneTask, tellConflict, titleRefusal } from "#objects/fields/takenTitle.ts"
import { useFieldEnd } from "#shared/controls/keptFields.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { doAgainNow, tellSection } from "../actions/tellSection.ts"

/** A title from which no task could be made. */
interface ReturnedTitle {
  readonly title: string
  /**
   * The object that has the title. Null for a text that can't be a title,
   * undefined after another failure.
   */
  readonly conflict: ObjectRecord | null | undefined
}

interface NewTaskRowProps {
  /** The properties of tasks in the place where the row is. */
  readonly defaults?: ObjectProperties
  readonly quadrant?: TaskQuadrant
  readonly label?: string
  /** The title with which the row begins. The row goes away once a task was made from it. */
  readonly returned?: ReturnedTitle
}

/** Tells the user in a notice that a title is taken, since the row is gone. */
const tellTaken = (taken: ObjectRecord | null, properties: ObjectProperties): void => {
  if (!taken || !isDoneTask(taken)) {
    tellConflict(taken)
    return
  }
  const run = () => void doAgainNow(taken, properties)
  showToast(titleRefusal(taken), { action: { label: translate("tasks.doAgain"), run } })
}

const WayOut = (button: ComponentProps<"button">) => (
  <button type="button" className="font-medium underline underline-offset-4" {...button} />
)

/**
 * A row that makes one task after another. The field is cleared at once, so that typing can go
 * on. A title that isn't accepted comes back into the field, or into a row of its own if the
 * next title is being typed.
 */
export const NewTaskRow = ({ returned, ...place }: NewTaskRowProps) => {
  const { defaults, quadrant, label } = place
  const [isOpen, setOpen] = useState(false)
  const [text, setText] = useState(returned?.title ?? "")
  const [conflict, setConflict] = useState(returned?.conflict)
  const [returnedLater, setReturnedLater] = useState<readonly ReturnedTitle[]>([])
  const typed = useRef(text)
  const field = useRef<HTMLInputElement>(null)
  const isGone = useRef(false)
  const properties = { ...defaults, ...(quadrant && { [taskQuadrantProperty.id]: [quadrant] }) }
  const edit = (next: string, why?: ObjectRecord | null) => {
    typed.current = next
    setText(next)
    setConflict(why)
  }

  /** Shows a title again, in a row of its own: somebody may be typing the next one here. */
  const giveBack = (title: string, why?: ObjectRecord | null) =>
    setReturnedLater(others => [...others, { title, conflict: why }])

  const create = async (): Promise<void> => {
    const title = typed.current.trim()
    edit("")
    if (!title) return
    try {
      const { made, conflict: taken } = await createTitled(title, classIds.task, properties)
      if (made) tellSection(made)
      if (taken === undefined) return
      if (isGone.current) tellTaken(taken, properties)
      else giveBack(title, taken)
    } catch (error) {
      showErrorToast(issueText(toIssue(error)), { description: title })
      if (!isGone.current) giveBack(title)
    }
  }

  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])
  useFieldEnd({
    leave: () => void create(),
    // While the page is hidden, no task is made: other devices would get half a title.
    unfinished: () => {
      const title = typed.current.trim()
      return title ? { kind: "newTask", data: { title, properties } } : null
    },
  })

  const redo = (done: ObjectRecord) => {
    edit("")
    void doAgainNow(done, properties)
  }
  const doneTask = conflict && isDoneTask(conflict) ? conflict : null

  const pressKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === "Escape") edit("")
    if (event.key === "Enter" && doneTask) redo(doneTask)
    else if (event.key === "Enter" && typed.current.trim() && !returned) void create()
    else if (event.key === "Enter" || event.key === "Escape") event.currentTarget.blur()
    else return
    event.preventDefault()
  }

  const button = returned ? null : (
    <button type="button" data-new-task="" className="task-new" onClick={() => setOpen(true)}>
      <Plus aria-hidden />
      {label ?? translate("tasks.new")}
    </button>
  )
  const row = (
    <div className="task-row">
      <span aria-hidden className="task-box border-dashed" />
      <span className="min-w-0 flex-1">
        <input
          ref={input => {
            field.current = input
            // Focus the field only after a press on the button, and not when a title comes back.
            if (input && isOpen && conflict === undefined) input.focus()
          }}
          value={text}
          aria-label={translate("tasks.new")}
          aria-invalid={conflict !== undefined || undefined}
          placeholder={translate("tasks.newPlaceholder")}
          autoComplete="off"
          enterKeyHint="done"
          data-keeps-focus=""
          className="w-full bg-transparent outline-none"
          onChange={event => edit(event.target.value)}
          onKeyDown={pressKey}
          onFocus={() => setOpen(true)}
          onBlur={() => {
            // The window has lost the focus, and the browser gives it back to the field later.
            if (!document.hasFocus()) return
            setOpen(false)
            void create()
          }}
        />
        {conflict !== undefined && (
          <span role="alert" className="block pb-1 text-compact text-warning">
            {titleRefusal(conflict)}{" "}
            {doneTask && (
              <>
                <WayOut onClick={() => redo(doneTask)}>{translate("tasks.doAgain")}</WayOut>{" "}
              </>
            )}
            {conflict && (
              <WayOut onClick={event => handleObjectLinkClick(conflict.id, null, event)}>
                {translate("tasks.openExisting", { title: conflict.title })}
              </WayOut>
            )}
          </span>
        )}
      </span>
    </div>
  )
  return (
    <>
      {returnedLater.map((each, index) => (
        <NewTaskRow key={index} {...place} returned={each} />
      ))}
      {isOpen || text ? row : button}
    </>
  )
}
