import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { comingLineStore } from "./comingCaret.ts"
import "./comingLine.css"

interface ComingLineProps {
  readonly pane: string
  /** The id of the shown note, or the day or path of a page without one. Unset before the page is known. */
  readonly page?: string
}

/** A day and its new note are the same page. */
const dayOr = ({ objects }: OutlineState, page: string): string =>
  dailyNoteDay(objects.get(page)) ?? page

/** What waits for the line that is about to come in the page; null if no caret stands there. */
export const useComingText = (pane: string, page?: string): string | null => {
  const line = useStateStore(comingLineStore, ({ line }) => (line?.pane === pane ? line : null))
  const isHere = useOutlineStore(
    state => !page || dayOr(state, page) === dayOr(state, line?.page ?? ""),
  )
  return line && isHere ? line.text : null
}

/** The caret of the line that is about to come, with the letters that wait for it. Takes up no space. */
export const ComingLine = ({ pane, page }: ComingLineProps) => {
  const text = useComingText(pane, page)
  return text === null ? null : (
    <div aria-hidden className="coming-line" data-coming-line="">
      <span>{text}</span>
    </div>
  )
}

interface LoadingTextProps extends ComingLineProps {
  /** For screen readers. */
  readonly label: string
  readonly lines?: number
}

/** Stands in for a text that is being read, and shows the caret in its first line. */
export const LoadingText = ({ label, lines, ...place }: LoadingTextProps) => (
  <>
    <ComingLine {...place} />
    <SkeletonLines label={label} lines={lines} className="py-1.5" />
  </>
)
