import { PenLine } from "lucide-react"
import { useLayoutEffect, useRef } from "react"
import { idWhileLeaving } from "#data/objects/byTitle.ts"
import { dailyNoteIdNow } from "#data/objects/datedNotes.ts"
import { type AwaitedNote, writeAtOnce, writeTypedText } from "#editor/surface/typedText.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TextArea } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { PersistentMap } from "#shared/lib/persistentMap.ts"

// Drafts: what was typed for notes that could not be made, on a full disk for example

/** By the day or the path that the note is for. An empty draft says that it could not be made. */
const draftsStore = createStateStore<{ readonly drafts: PersistentMap<string> }>({
  drafts: PersistentMap.empty(),
})

const setDraft = (place: string, text: string | null): void =>
  draftsStore.setState(({ drafts }) => ({
    drafts: text === null ? drafts.delete(place) : drafts.set(place, text),
  }))

/** With no text it only tells that the note could not be made. */
export const addToDraft = (place: string, text = ""): void =>
  setDraft(place, (draftsStore.getState().drafts.get(place) ?? "") + text)

const noteIdAt = (place: string): string =>
  isDayString(place) ? dailyNoteIdNow(place) : idWhileLeaving(place, classIds.page)

/** For `expectCaret`: a note that is being made. When it can't be, the place has what was typed. */
export const noteAt = (
  place: string,
  id: () => Promise<string>,
  idNow = () => noteIdAt(place),
): AwaitedNote => ({ id, idNow, keep: text => addToDraft(place, text) })

/**
 * The page is being closed, or hidden, and phones end hidden ones without a word: the next one makes the
 * notes, once there is room for them. Whoever comes back to this one finds the drafts again.
 */
const writeWhileLeaving = (): void => {
  for (const [place, text] of draftsStore.getState().drafts) {
    if (!text) continue
    setDraft(place, null)
    writeAtOnce(text, { idNow: () => noteIdAt(place), keep: () => addToDraft(place, text) })
  }
}
// Before the page writes what is left to be saved.
globalThis.addEventListener?.("pagehide", writeWhileLeaving, { capture: true })
const writeWhenHidden = () => {
  if (document.visibilityState === "hidden") writeWhileLeaving()
}
globalThis.document?.addEventListener("visibilitychange", writeWhenHidden, { capture: true })

/** Once the note is there after all. */
export const writeDraft = async (place: string, objectId: string): Promise<void> => {
  const text = draftsStore.getState().drafts.get(place)
  setDraft(place, null)
  if (!text) return
  const keep = () => addToDraft(place, text)
  await writeTypedText(text, { idNow: () => objectId, keep })
}

/** Takes what is typed on, until the note can be made. */
const Draft = ({ place, text }: { readonly place: string; readonly text: string }) => {
  const field = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    field.current?.focus()
    field.current?.setSelectionRange(text.length, text.length)
  }, [])
  const edit = (value: string) => {
    const known = draftsStore.getState().drafts.get(place) ?? ""
    // What was typed before this field had the focus can have come to the draft since it was drawn.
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
  /** The day or the path that the note is for. */
  readonly place: string
  readonly isCreating: boolean
  /** What to say when no note could be made. */
  readonly failure: string
  /** Today's note comes by itself; the button is for when it doesn't. */
  readonly unasked?: boolean
  readonly start: (button: HTMLElement) => void
}

/** Stands where the first line will be, on a page that has no note yet. */
export const StartWriting = ({
  place,
  isCreating,
  failure,
  unasked = false,
  start,
}: StartWritingProps) => {
  const draft = useStateStore(draftsStore, ({ drafts }) => drafts.get(place))
  return (
    <>
      <button
        type="button"
        data-start-writing={isDayString(place) ? "day" : "path"}
        data-unasked={unasked ? "" : undefined}
        className="-mx-3 flex min-h-11 w-[calc(100%+1.5rem)] items-center gap-2.5 rounded-xl bg-meta px-3 shadow-selected text-outline text-muted-foreground transition-colors hover:bg-accent hover:text-foreground data-unasked:animate-[fade-in_160ms_var(--ease-out)_600ms_backwards]"
        disabled={isCreating}
        onClick={event => start(event.currentTarget)}
      >
        <PenLine aria-hidden />
        {translate(isCreating ? "journal.creating" : "journal.startWriting")}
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
