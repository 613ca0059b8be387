import "./taskRows.css"
import { Plus } from "lucide-react"
import { type KeyboardEvent, useEffect, useRef, useState } from "react"
import { handleObjectLinkClick } from "#core/navigation/links/linkClicks.tsx"
import { createTaskObject } from "#data/objects/byTitle.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { taskQuadrantProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { titleRefusal } from "#objects/fields/refusalReason.ts"
import { keepFocus } from "#shared/controls/useFocusReturn.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"

/** A title that no task could be made of. */
interface ReturnedTitle {
  readonly title: string
  /** What has the title, or null for one that cannot be had. */
  readonly conflict: ObjectRecord | null | undefined
}

interface NewTaskRowProps {
  /** The properties that put the task where the row stands. */
  readonly defaults?: ObjectProperties
  readonly quadrant?: TaskQuadrant
  readonly label?: string
  /** What the row begins with; it is gone once that is a task. */
  readonly returned?: ReturnedTitle
}

/**
 * Makes one task after another: the field is empty again as soon as Enter is pressed, so that whoever
 * types on loses no letter. A title that is not taken comes back to be mended: into the field, or into
 * a row of its own while the next one is being typed.
 */
export const NewTaskRow = ({ returned, ...place }: NewTaskRowProps) => {
  const { defaults, quadrant, label } = place
  const [isOpen, setOpen] = useState(false)
  const [text, setText] = useState(returned?.title ?? "")
  const [conflict, setConflict] = useState(returned?.conflict)
  const [left, setLeft] = useState<readonly ReturnedTitle[]>([])
  const typed = useRef(text)
  const edit = (next: string, why?: ObjectRecord | null) => {
    typed.current = next
    setText(next)
    setConflict(why)
  }

  const giveBack = (title: string, why?: ObjectRecord | null) => {
    if (typed.current) setLeft(others => [...others, { title, conflict: why }])
    else edit(title, why)
  }

  const create = async (): Promise<void> => {
    const title = typed.current.trim()
    edit("")
    if (!title) return
    const properties = { ...defaults, ...(quadrant && { [taskQuadrantProperty.id]: [quadrant] }) }
    try {
      const { conflict: taken } = await createTaskObject(title, properties)
      if (taken !== undefined) giveBack(title, taken)
    } catch (error) {
      toastFailure(error)
      giveBack(title)
    }
  }

  const latest = useRef(create)
  useEffect(() => {
    latest.current = create
  })
  // The page, or the whole window, may go away under the caret.
  useEffect(() => {
    const createNow = () => void latest.current()
    // Before the page writes what is left to be saved.
    addEventListener("pagehide", createNow, { capture: true })
    return () => {
      removeEventListener("pagehide", createNow, { capture: true })
      createNow()
    }
  }, [])

  const pressKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === "Escape") edit("")
    if (event.key === "Enter" && typed.current.trim() && !returned) void create()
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
  const field = (
    <div className="task-row">
      <span aria-hidden className="task-box border-dashed" />
      <span className="min-w-0 flex-1">
        <input
          ref={field => {
            // What came back was left on purpose; only whoever pressed the button wants to type.
            if (field && isOpen && conflict === undefined) field.focus()
          }}
          value={text}
          aria-label={translate("tasks.new")}
          aria-invalid={conflict !== undefined || undefined}
          placeholder={translate("tasks.newPlaceholder")}
          autoComplete="off"
          enterKeyHint="done"
          className="w-full bg-transparent outline-none"
          onChange={event => edit(event.target.value)}
          onKeyDown={pressKey}
          onFocus={() => setOpen(true)}
          onBlur={() => {
            // The browser gives the focus back with the window.
            if (!document.hasFocus()) return
            setOpen(false)
            void create()
          }}
        />
        {conflict !== undefined && (
          <span role="alert" className="block pb-1 text-compact text-warning">
            {titleRefusal(conflict)}{" "}
            {conflict && (
              <button
                type="button"
                className="font-medium underline underline-offset-4"
                // The field would try its title again, and take the button away from under the press.
                onMouseDown={keepFocus}
                onClick={event => handleObjectLinkClick(conflict.id, null, event)}
              >
                {translate("tasks.openExisting", { title: conflict.title })}
              </button>
            )}
          </span>
        )}
      </span>
    </div>
  )
  return (
    <>
      {left.map((each, index) => (
        <NewTaskRow key={index} {...place} returned={each} />
      ))}
      {isOpen || text ? field : button}
    </>
  )
}
