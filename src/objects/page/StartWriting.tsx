import { PenLine } from "lucide-react"
import { useLayoutEffect, useRef } from "react"
import { idAtPageEnd } from "#data/objects/byTitle.ts"
import { dailyNoteIdNow } from "#data/objects/datedNotes.ts"
import { ComingLine, useComingText } from "#editor/nextWord/ComingLine.tsx"
import { type AwaitedNote, writeTypedText } from "#editor/nextWord/typedText.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TextArea } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"

// Drafts: text for notes that could not be created, for instance because the disk is full

/**
 * The drafts by the day or path of their note. An empty draft only means that the note could not be
 * created.
 */
const draftsStore = createStateStore<{ readonly drafts: PersistentMap<string> }>({
  drafts: PersistentMap.empty(),
})

const setDraft = (place: string, text: string | null): void =>
  draftsStore.setState(({ drafts }) => ({
    drafts: text === null ? drafts.delete(place) : drafts.set(place, text),
  }))

/** Without a text this only marks that the note could not be created. */
export const addToDraft = (place: string, text = ""): void =>
  setDraft(place, (draftsStore.getState().drafts.get(place) ?? "") + text)

const noteIdAt = (place: string): string =>
  isDayString(place) ? dailyNoteIdNow(place) : idAtPageEnd(place, classIds.page)

/**
 * For `expectCaret`: a note that is being created. If that fails, the typed text becomes a draft.
 */
export const noteAt = (
  place: string,
  id: () => Promise<string>,
  idNow = () => noteIdAt(place),
): AwaitedNote => ({ id, idNow, keep: text => addToDraft(place, text) })

/**
 * Writes all drafts when the page is hidden or closed, as phones end hidden pages without notice.
 * The next page then creates the notes, once there is space. If the user comes back to this page,
 * the drafts are there again.
 */
const writeWhileLeaving = (): void => {
  for (const [place, text] of draftsStore.getState().drafts) {
    if (!text) continue
    setDraft(place, null)
    void writeTypedText(
      { text },
      { idNow: () => noteIdAt(place), keep: () => addToDraft(place, text) },
    )
  }
}
atPageEnd("take", writeWhileLeaving, writeWhileLeaving)

/** Writes the draft into the note when that has been created after all. */
export const writeDraft = async (place: string, objectId: string): Promise<void> => {
  const text = draftsStore.getState().drafts.get(place)
  setDraft(place, null)
  if (!text) return
  const keep = () => addToDraft(place, text)
  await writeTypedText({ text }, { idNow: () => objectId, keep })
}

/** A text area for the draft, in which the user can go on writing until the note can be created. */
const Draft = ({ place, text }: { readonly place: string; readonly text: string }) => {
  const field = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    field.current?.focus()
    field.current?.setSelectionRange(text.length, text.length)
  }, [])
  const edit = (value: string) => {
    const known = draftsStore.getState().drafts.get(place) ?? ""
    // Text that was typed before this field had the focus may have been added to the draft since it
    // was last drawn.
    setDraft(place, known === text ? value : known + value.slice(text.length))
  }
  return (
    <TextArea
      ref={field}
      aria-label={translate("journal.startWriting")}
      className="mt-2.5"
      value={text}
      onChange={event => edit(event.target.value)}
    />
  )
}

interface StartWritingProps {
  /** The day or path of the note. */
  readonly place: string
  readonly isCreating: boolean
  /** The message for when the note could not be created. */
  readonly failure: string
  /**
   * Delays the button. Today's note is created by itself, and the button is only needed if that
   * fails.
   */
  readonly unasked?: boolean
  readonly start: (button: HTMLElement) => void
}

/** The button to begin a page that has no note yet, at the place of its first line. */
export const StartWriting = ({
  place,
  isCreating,
  failure,
  unasked = false,
  start,
}: StartWritingProps) => {
  const draft = useStateStore(draftsStore, ({ drafts }) => drafts.get(place))
  const comingText = useComingText("main", place)
  return (
    <>
      <div className="relative top-2 [&_span]:bg-transparent!">
        <ComingLine pane="main" page={place} />
      </div>
      <button
        type="button"
        data-start-writing={isDayString(place) ? "day" : "path"}
        data-unasked={unasked ? "" : undefined}
        // Once it is pressed, it lets presses through, so that the caret stays.
        className="-mx-3 flex min-h-11 w-[calc(100%+1.5rem)] items-center gap-2.5 rounded-xl bg-meta px-3 shadow-selected text-outline text-muted-foreground transition-colors hover:bg-accent hover:text-foreground disabled:pointer-events-none data-unasked:animate-[fade-in_160ms_var(--ease-out)_600ms_backwards]"
        disabled={isCreating}
        onClick={event => start(event.currentTarget)}
      >
        {/* With a caret it looks like an empty line. */}
        {comingText === null && <PenLine aria-hidden />}
        <span className={comingText ? "opacity-0" : undefined}>
          {translate(isCreating ? "journal.creating" : "journal.startWriting")}
        </span>
      </button>
      {draft !== undefined && !isCreating && (
        <>
          <InlineAlert kind="error" className="mt-2.5">
            {failure}
          </InlineAlert>
          <Draft place={place} text={draft} />
        </>
      )}
    </>
  )
}
