import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { type OutlineState, type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { comingLineStore } from "./comingCaret.ts"
import "./comingLine.css"

interface ComingLineProps {
  readonly pane: string
  /** The id of the shown note, or the day or path of a page without one. Unset before the page is known. */
  readonly page?: string
}

/** What waits for the line that is about to come in the page; null if no caret stands there. */
export const useComingText = (pane: string, page?: string): string | null => {
  // A new note is shown before it is known to whoever waits for it.
  const day = useOutlineStore(({ objects }) => dailyNoteDay(objects.get(page ?? "")))
  return useStateStore(comingLineStore, ({ line }) => {
    const isHere = !page || [page, day].some(here => here && line?.pages.includes(here))
    return line?.pane === pane && isHere ? line.text : null
  })
}

/** Until the page has a note, the pane still has the one before. */
const textOf = (state: OutlineState, pane: string, page?: string): ResolvedPane | null => {
  const shown = resolvePane(state, pane)
  return shown?.objectId === page ? shown : null
}

/** The caret of the line that is about to come, with the letters that wait for it. Takes up no space. */
export const ComingLine = ({ pane, page }: ComingLineProps) => {
  const text = useComingText(pane, page)
  const isAtEnd = useStateStore(comingLineStore, ({ line }) => line?.isAtEnd)
  const isTextHere = useOutlineStore(state => textOf(state, pane, page) !== null)
  const isLastLineFree = useOutlineStore(state => {
    const shown = textOf(state, pane, page)
    return shown !== null && lastEmptyTailBlock(shown.tree, shown.scope) !== null
  })
  return text === null || (isTextHere && !isAtEnd) ? null : (
    <div
      aria-hidden
      className="coming-line"
      data-coming-line=""
      data-in-last-line={isLastLineFree || undefined}
    >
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
