import "./taskRows.css"
import { Plus } from "lucide-react"
import { type ComponentProps, type KeyboardEvent, useEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { handleObjectLinkClick } from "#core/navigation/links/linkClicks.tsx"
import { createTitled } from "#data/objects/byTitle.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText, toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskQuadrantProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TaskQuadrant } from "#model/tasks/taskModel.ts"
import { isDoneTask, tellConflict, titleRefusal } from "#objects/fields/takenTitle.ts"
import { useFieldEnd } from "#shared/controls/keptFields.ts"
import { keepFocus } from "#shared/controls/useFocusReturn.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { doAgain } from "../actions/taskWrites.ts"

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

/** The row is gone, and with it the place to say so. */
const tellTaken = (taken: ObjectRecord | null, properties: ObjectProperties): void => {
  if (!taken || !isDoneTask(taken)) {
    tellConflict(taken)
    return
  }
  const run = () => void doAgain(taken, properties).catch(toastFailure)
  showToast(titleRefusal(taken), { action: { label: translate("tasks.doAgain"), run } })
}

const WayOut = (button: ComponentProps<"button">) => (
  <button
    type="button"
    className="font-medium underline underline-offset-4"
    // The field would try its title again, and take the button away from under the press.
    onMouseDown={keepFocus}
    {...button}
  />
)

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
  const field = useRef<HTMLInputElement>(null)
  const isGone = useRef(false)
  const properties = { ...defaults, ...(quadrant && { [taskQuadrantProperty.id]: [quadrant] }) }
  const edit = (next: string, why?: ObjectRecord | null) => {
    typed.current = next
    setText(next)
    setConflict(why)
  }

  /** What is typed next takes its place. */
  const giveBack = (title: string, why?: ObjectRecord | null) => {
    if (typed.current) {
      setLeft(others => [...others, { title, conflict: why }])
      return
    }
    flushSync(() => edit(title, why))
    if (document.activeElement === field.current) field.current?.select()
  }

  const create = async (): Promise<void> => {
    const title = typed.current.trim()
    edit("")
    if (!title) return
    try {
      const { conflict: taken } = await createTitled(title, classIds.task, properties)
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
    // Hidden is not left: other devices would get half a title.
    unfinished: () => {
      const title = typed.current.trim()
      return title ? { kind: "newTask", data: { title, properties } } : null
    },
  })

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
  const row = (
    <div className="task-row">
      <span aria-hidden className="task-box border-dashed" />
      <span className="min-w-0 flex-1">
        <input
          ref={input => {
            field.current = input
            // What came back was left on purpose; only whoever pressed the button wants to type.
            if (input && isOpen && conflict === undefined) input.focus()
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
            {conflict && isDoneTask(conflict) && (
              <>
                <WayOut
                  onClick={() => {
                    edit("")
                    doAgain(conflict, properties).catch(toastFailure)
                  }}
                >
                  {translate("tasks.doAgain")}
                </WayOut>{" "}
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
      {left.map((each, index) => (
        <NewTaskRow key={index} {...place} returned={each} />
      ))}
      {isOpen || text ? row : button}
    </>
  )
}
