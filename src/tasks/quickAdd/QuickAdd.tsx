/*
 * Turns one typed line into a task. Each render parses the text into a title, marked tokens and
 * preview chips, while an "@" at the end offers notes to link. Submitting checks the title, closes
 * the dialog and then stores the task, so a failure arrives when the form is already gone; the
 * line then returns through the kept text and quickAddStore. That store says whether the dialog is
 * open and holds the context and defaults that the form reads once, when it mounts.
 */
import "./quickAdd.css"
import { Calendar, Clock, Flag, type LucideIcon, Repeat, X } from "lucide-react"
import { type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from "react"
import { combinationLabelWithReturn } from "#core/navigation/keys/shortcutKeys.ts"
import { handleObjectLinkClick, openObjectFromEvent } from "#core/navigation/links/linkClicks.tsx"
import { createTitled, titleConflict } from "#data/objects/byTitle.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { useToday } from "#model/dates/useToday.ts"
import { joinItems, labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { anyClassTargets } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { onceState } from "#model/store/stateStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { isDoneTask, tellConflict, titleRefusal } from "#objects/fields/takenTitle.ts"
import { openWhileMade } from "#objects/page/openAndWrite.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { KeyHint } from "#shared/controls/KeyHints.tsx"
import { returnText, useKeptText } from "#shared/controls/keptFields.ts"
import { arrowDirection, isComposingKey, wrapIndex } from "#shared/lib/keyLayers.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { doAgainNow, tellSection } from "../actions/tellSection.ts"
import { quadrantColor } from "../taskLooks.ts"
import { closeQuickAdd, quickAddStore } from "./quickAddStore.ts"
import {
  parseTaskInput,
  type TaskPreviewChip,
  type TaskToken,
  taskPreviewChips,
  taskPropertiesFromParse,
} from "./taskLine.ts"

/**
 * An "@" at the end of the typed text, but not within an e-mail address. After it comes the name of a note
 * that the task belongs to.
 */
const mention = /(?<![\p{Script=Latin}!-~])@([^\s@]*)$/u

/** The typed part of that name. Empty right after the "@", and null without one. */
const contextQuery = (text: string): string | null => mention.exec(text)?.[1] ?? null

/** The text that remains once the note was chosen. */
const withoutContextQuery = (text: string): string =>
  text.replace(/@[^\s@]*$/, "").replace(/\s+$/, " ")

type Objects = ReadonlyMap<string, ObjectRecord>

const candidateCount = 6

/**
 * Finds the notes to offer for the name after the "@". A null query means that no name is being
 * typed and gives an empty list, while an empty query, right after the "@", still goes to the
 * ranking.
 */
const contextCandidates = (
  objects: Objects,
  query: string | null,
  chosen: readonly string[],
): ObjectRecord[] => {
  if (query === null) return []
  const classes = new Set(anyClassTargets())
  const isOffered = (object: ObjectRecord) =>
    isLive(object) && classes.has(object.objectClassId) && !chosen.includes(object.id)
  // Filtering comes before ranking, so that notes which can't be chosen don't use up places within
  // candidateCount.
  const offered = [...objects.values()].filter(isOffered)
  return rankObjectsByTitle(offered, query, candidateCount).map(({ object }) => object)
}

interface MarksProps {
  readonly text: string
  /**
   * Must be in the order of the text and must not overlap, because the plain text before a mark
   * starts at the end of the previous token. For "call Ann tomorrow" with a token from 9 to 17,
   * "call Ann " comes out plain and "tomorrow" marked.
   */
  readonly tokens: readonly TaskToken[]
}

/** The typed text once more, behind the field. Only the marks in it can be seen. */
const Marks = ({ text, tokens }: MarksProps) =>
  tokens.map(({ start, end, kind }, index) => (
    <span key={start} className="contents">
      {text.slice(tokens[index - 1]?.end ?? 0, start)}
      <mark data-kind={kind}>{text.slice(start, end)}</mark>
    </span>
  ))

/**
 * Partial, because a kind without an icon is allowed: its chip shows a small square in the
 * quadrant's color instead.
 */
const chipIcons: Readonly<Partial<Record<TaskPreviewChip["kind"], LucideIcon>>> = {
  date: Calendar,
  time: Clock,
  deadline: Flag,
  repeat: Repeat,
}

/** The name under which the text of the field is kept. */
const keptName = "task"

interface ContextChipProps {
  readonly object: ObjectRecord
  readonly onRemove: () => void
}

/**
 * The label of the button includes the note's title, so that several remove buttons can be told
 * apart by a screen reader.
 */
const ContextChip = ({ object, onRemove }: ContextChipProps) => (
  <span className="quick-add-chip pe-0" data-context={object.id}>
    <ObjectIcon object={object} />
    <span className="truncate">{object.title}</span>
    <button
      type="button"
      aria-label={labelled(translate("tasks.removeContext"), object.title)}
      title={translate("tasks.removeContext")}
      onClick={onRemove}
      className="inline-grid size-6 flex-none place-items-center rounded-sm text-muted-foreground hover:text-foreground touch:size-9"
    >
      <X aria-hidden className="size-3" />
    </button>
  </span>
)

/**
 * Mounted only while the dialog is open, so the state below starts anew at each opening and needs
 * no reset on closing.
 */
const QuickAddForm = () => {
  useLanguage()
  const today = useToday()
  const objects = useOutlineStore(state => state.objects)
  // A snapshot of the store from when the form mounted. Its defaults go into the task, and submit
  // puts it back into the store if saving fails, even if the store has changed by then.
  const [start] = useState(quickAddStore.getState)
  const [text, setText] = useState("")
  // When true, the parser is told to take the text as it is, without reading dates and the like
  // from it.
  const [isLiteral, setLiteral] = useState(false)
  const [context, setContext] = useState(start.context)
  /** The object that has the title. Null for a text that can't be a title. */
  const [conflict, setConflict] = useState<ObjectRecord | null | undefined>()
  // May point past the end once the list gets shorter, so use `highlighted` for reading.
  const [picked, setPicked] = useState(0)
  const field = useRef<HTMLInputElement>(null)
  const forgetText = useKeptText(field, keptName)
  const marks = useRef<HTMLDivElement>(null)
  const listId = useId()

  const parse = parseTaskInput(text, today, isLiteral)
  const candidates = contextCandidates(objects, contextQuery(text), context)
  // Keeps the index within the list: with 4 picked and two candidates left, it is 1. Without
  // candidates it is -1, which finds no candidate, so that Enter submits.
  const highlighted = Math.min(picked, candidates.length - 1)
  // A title taken by a finished task doesn't block: submitting again does that task once more. Any
  // other conflict disables the button.
  const doneTask = conflict && isDoneTask(conflict) ? conflict : null
  const canTakeLiterally = !isLiteral && parse.tokens.length > 0

  /** Moves the marks along when a long text scrolls in the field. */
  const alignMarks = () => {
    if (!field.current || !marks.current) return
    marks.current.style.transform = `translateX(${-field.current.scrollLeft}px)`
  }
  // Has no dependency list on purpose: any render can change the text or its scroll position, and
  // the marks must match before the browser paints.
  useLayoutEffect(alignMarks)

  // All changes of the text go through here. A conflict belongs to the old title and the highlight
  // to the old candidates, so both are reset. Emptying the field also turns the reading of dates
  // on again.
  const edit = (next: string) => {
    setText(next)
    setConflict(undefined)
    setPicked(0)
    if (!next) setLiteral(false)
  }
  const pick = (object: ObjectRecord) => {
    setContext([...context, object.id])
    edit(withoutContextQuery(text))
    // A click on a candidate can take the focus away from the field, so it is put back.
    field.current?.focus()
  }

  const properties = () => taskPropertiesFromParse(parse, context, start.defaults)
  // Used when the line has been dealt with, so its kept text is dropped first. Dismissing the
  // dialog through onOpenChange goes to closeQuickAdd directly and skips this step.
  const close = () => {
    forgetText()
    closeQuickAdd()
  }
  /**
   * Adds the task and closes the dialog at once, so that the next task can be typed
   * before this one is stored.
   */
  const submit = async (opensTask: boolean): Promise<void> => {
    // The button is disabled without a title, but Enter in the field still gets here.
    if (!parse.title) return
    // Reached by a second submit: the first one found the conflict and showed it. Any edit in
    // between clears the conflict, so this task still has the title in the field.
    if (doneTask) {
      close()
      await doAgainNow(doneTask, properties())
      if (opensTask) openObjectFromEvent(doneTask.id)
      return
    }
    const taken = titleConflict(parse.title)
    setConflict(taken)
    // Undefined means that the title is free. Null is a refusal too, for a text that can't be a
    // title, so a check for truthiness would let it through.
    if (taken !== undefined) return
    // The values of this render stay available in the closure, so `text`, `context` and
    // `properties` can still be used after the form is gone.
    close()
    const creation = createTitled(parse.title, classIds.task, properties())
    try {
      // If the answer has a conflict and no `made`, reading the id throws, and that leads to the
      // catch block.
      const noteId = creation.then(({ made }) => made!.id)
      // When the task is to be opened, this passes on the pending id and doesn't wait for storing
      // to finish.
      await (opensTask ? openWhileMade(parse.title, noteId) : noteId)
      const { made } = await creation
      if (made) tellSection(made)
    } catch (error) {
      // Right after start, not all titles are known. A conflict may show only
      // after the dialog has closed.
      const answer = await creation.catch(() => null)
      // The answer is null if the creation itself was rejected, which is shown as a failure to
      // save. A conflict of null counts as a conflict here as well, hence the comparison with
      // undefined.
      if (answer?.conflict === undefined) showSaveFailure(error)
      else tellConflict(answer.conflict)
      // The text is returned before the store opens the dialog, so that it is there when the new
      // form mounts. The context is the one at submitting, including notes added or removed since
      // the start. Running this in a timeout lets the closed form unmount first, as a form that
      // stays mounted would keep its old state.
      const giveBack = () => {
        returnText({ name: keptName, text })
        quickAddStore.setState({ ...start, open: true, context })
      }
      // If the dialog is open again for the next task, the refused task comes back once that is
      // done.
      onceState(
        quickAddStore,
        ({ open }) => !open,
        () => setTimeout(giveBack),
      )
    }
  }

  const pressKey = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter and the arrows belong to it: Enter confirms the
    // characters and must not submit the task.
    if (isComposingKey(event.nativeEvent)) return
    const isMod = event.metaKey || event.ctrlKey
    const direction = arrowDirection(event.key)
    if (event.key === "Enter") {
      const candidate = candidates[highlighted]
      // With the list open, Enter chooses the highlighted note. With Ctrl or Cmd, it skips the
      // list and submits, then opens the task.
      if (candidate && !isMod) pick(candidate)
      else void submit(isMod)
    } else if (direction && candidates.length) {
      // Moves on from the visible highlight, not from `picked`, which may lie past the end of a
      // shorter list.
      setPicked(wrapIndex(highlighted, direction, candidates.length))
    } else return
    // Keeps the arrows from moving the caret while they move the highlight. Other keys have
    // returned above and keep their normal effect.
    event.preventDefault()
  }

  const pressEscape = (event: globalThis.KeyboardEvent) => {
    // Elsewhere in the dialog, such as on a button, Escape closes it as usual.
    if (event.target !== field.current) return
    // Preventing the default keeps the dialog open. During composing, Escape cancels only the
    // characters being composed.
    if (isComposingKey(event)) event.preventDefault()
    else if (canTakeLiterally) {
      event.preventDefault()
      // Makes canTakeLiterally false, so the next Escape closes the dialog.
      setLiteral(true)
      // With its dates, the title is another one.
      setConflict(undefined)
    }
  }

  const chips = taskPreviewChips(parse, today)
  // An id without an object in the store is left out, so it gets no chip.
  const contextObjects = context.flatMap(id => objects.get(id) ?? [])
  const boxEdge = parse.quadrant && { "--edge": quadrantColor(parse.quadrant) }
  return (
    <DialogContent
      plain
      place="top"
      title={translate("tasks.quickAdd")}
      description={translate("tasks.quickAddHint")}
      onEscapeKeyDown={pressEscape}
      data-quick-add=""
    >
      <div className="flex flex-none items-center gap-3 px-4.5">
        <span aria-hidden className="task-box" style={boxEdge as React.CSSProperties} />
        <div className="quick-add-field">
          <div ref={marks} aria-hidden className="quick-add-marks">
            <Marks text={text} tokens={parse.tokens} />
          </div>
          <input
            ref={field}
            data-keeps-focus=""
            value={text}
            autoComplete="off"
            enterKeyHint="done"
            placeholder={translate("tasks.quickAddPlaceholder")}
            aria-label={translate("tasks.quickAdd")}
            role="combobox"
            aria-autocomplete="list"
            aria-expanded={candidates.length > 0}
            aria-controls={listId}
            aria-activedescendant={candidates.length > 0 ? `${listId}-${highlighted}` : undefined}
            onChange={event => edit(event.target.value)}
            onScroll={alignMarks}
            onKeyDown={pressKey}
          />
        </div>
      </div>
      {candidates.length > 0 && (
        <div
          id={listId}
          role="listbox"
          aria-label={translate("objects.taskContext")}
          className="mb-3 min-h-0 overflow-y-auto border-y border-border p-1.5"
        >
          {candidates.map((object, index) => (
            <button
              type="button"
              key={object.id}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === highlighted}
              className="menu-row w-full"
              onClick={() => pick(object)}
            >
              <ObjectIcon object={object} />
              <span className="truncate">{object.title}</span>
            </button>
          ))}
        </div>
      )}
      <span role="status" className="sr-only">
        {joinItems(chips.map(({ label }) => label))}
      </span>
      <div className="flex flex-none flex-wrap items-center gap-1.5 px-4.5 pb-3.5" data-chips="">
        {chips.map(({ kind, label }) => {
          // Undefined for kinds that have no entry in chipIcons, which leads to the colored square
          // below.
          const Icon = chipIcons[kind]
          return (
            <span key={kind} className="quick-add-chip" data-kind={kind}>
              {Icon ? (
                <Icon aria-hidden />
              ) : (
                <span
                  aria-hidden
                  className="size-2.5 rounded-xs"
                  style={{ background: quadrantColor(parse.quadrant ?? null) }}
                />
              )}
              {label}
            </span>
          )
        })}
        {contextObjects.map(object => (
          <ContextChip
            key={object.id}
            object={object}
            onRemove={() => setContext(context.filter(id => id !== object.id))}
          />
        ))}
        {chips.length + contextObjects.length === 0 && (
          <p className="text-compact text-muted-foreground">{translate("tasks.quickAddHint")}</p>
        )}
      </div>
      {conflict !== undefined && (
        <InlineAlert kind="error" className="mx-4.5 mb-3.5" title={titleRefusal(conflict)}>
          {conflict && translate("tasks.conflictHint")}
        </InlineAlert>
      )}
      <footer className="flex flex-none flex-wrap items-center gap-x-4 gap-y-2 border-t border-border px-4.5 py-2.5 text-xs text-muted-foreground">
        <span className="contents max-md:hidden">
          {!conflict && (
            <>
              <KeyHint keys="↵">{translate("tasks.qaCreate")}</KeyHint>
              <KeyHint keys={combinationLabelWithReturn("Mod+Enter")}>
                {translate("tasks.qaCreateOpen")}
              </KeyHint>
            </>
          )}
          {doneTask && <KeyHint keys="↵">{translate("tasks.doAgain")}</KeyHint>}
          <KeyHint keys="Esc">
            {translate(canTakeLiterally ? "tasks.qaLiteral" : "tasks.qaClose")}
          </KeyHint>
        </span>
        <span className="ms-auto flex min-w-0 flex-wrap justify-end gap-2">
          {conflict && (
            <Button
              className="max-w-60"
              onClick={event => {
                // Closing through `close` also drops the kept line, since the existing task is
                // opened in its place.
                close()
                handleObjectLinkClick(conflict.id, null, event)
              }}
            >
              <span className="truncate">
                {translate("tasks.openExisting", { title: conflict.title })}
              </span>
            </Button>
          )}
          <Button
            look="primary"
            disabled={!parse.title || Boolean(conflict && !doneTask)}
            onClick={() => void submit(false)}
          >
            {translate(doneTask ? "tasks.doAgain" : "tasks.new")}
          </Button>
        </span>
      </footer>
    </DialogContent>
  )
}

/** The dialog that makes a task from one line of text, anywhere in the application. */
export const QuickAdd = () => {
  // Both the dialog and the form depend on this one value. The form is not rendered while it is
  // false, which is what gives each opening a new form.
  const isOpen = useStateStore(quickAddStore, ({ open }) => open)
  return (
    <Dialog open={isOpen} onOpenChange={opens => !opens && closeQuickAdd()}>
      {isOpen && <QuickAddForm />}
    </Dialog>
  )
}
