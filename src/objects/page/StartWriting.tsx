import { PenLine } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"

export type StartWritingState = "idle" | "creating" | "failed"

interface StartWritingProps {
  readonly state: StartWritingState
  /** What to say when no note could be made. */
  readonly failure: string
  /** Today's note comes by itself; the button is for when it doesn't. */
  readonly unasked?: boolean
  readonly start: (button: HTMLElement) => void
}

/** Stands where the first line will be, on a page that has no note yet. */
export const StartWriting = ({ state, failure, unasked = false, start }: StartWritingProps) => (
  <>
    <button
      type="button"
      data-start-writing=""
      data-unasked={unasked ? "" : undefined}
      className="-mx-3 flex min-h-11 w-[calc(100%+1.5rem)] items-center gap-2.5 rounded-xl bg-meta px-3 shadow-selected text-outline text-muted-foreground transition-colors hover:bg-accent hover:text-foreground data-unasked:animate-[fade-in_160ms_var(--ease-out)_600ms_backwards]"
      disabled={state === "creating"}
      onClick={event => start(event.currentTarget)}
    >
      <PenLine aria-hidden />
      {translate(state === "creating" ? "journal.creating" : "journal.startWriting")}
    </button>
    {state === "failed" && (
      <InlineAlert kind="error" className="mt-2.5">
        {failure}
      </InlineAlert>
    )}
  </>
)
