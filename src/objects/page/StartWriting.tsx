import { PenLine } from "lucide-react"
import { useLayoutEffect, useRef, useState } from "react"
import { ComingLine, useComingText } from "#editor/nextWord/ComingLine.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TextArea } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { draftsStore, setDraft } from "./drafts.ts"
import { expectWords, useCaretOfPage } from "./pageCaret.ts"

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
  /** The message for when the note could not be created. */
  readonly failure: string
  /**
   * Delays the button. Today's note is created by itself, and the button is only needed if that
   * fails.
   */
  readonly unasked?: boolean
}

/** Stands in for the text of a page that has no note yet. A press or the first letter begins it. */
export const StartWriting = ({ place, failure, unasked = false }: StartWritingProps) => {
  useCaretOfPage(place)
  const [isCreating, setIsCreating] = useState(false)
  const draft = useStateStore(draftsStore, ({ drafts }) => drafts.get(place))
  const comingText = useComingText("main")
  const start = async () => {
    setIsCreating(true)
    await expectWords({ title: place }, true)
    setIsCreating(false)
  }
  return (
    <>
      <div className="relative top-2 [&_span]:bg-transparent!">
        <ComingLine pane="main" />
      </div>
      <button
        type="button"
        data-start-writing=""
        data-unasked={unasked ? "" : undefined}
        // Once it is pressed, it lets presses through, so that the caret stays.
        className="-mx-3 flex min-h-11 w-[calc(100%+1.5rem)] items-center gap-2.5 rounded-xl bg-meta px-3 shadow-selected text-outline text-muted-foreground transition-colors hover:bg-accent hover:text-foreground disabled:pointer-events-none data-unasked:animate-[fade-in_160ms_var(--ease-out)_600ms_backwards]"
        disabled={isCreating}
        onClick={() => void start()}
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
