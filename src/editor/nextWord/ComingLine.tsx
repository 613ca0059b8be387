import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { comingLineStore } from "./comingCaret.ts"
import "./comingLine.css"

interface ComingLineProps {
  readonly pane: string
  /** The id of the shown note, or the day or path of a page without one. */
  readonly page: string
}

/** What waits for the line that is about to come in the page; null if no caret stands there. */
export const useComingText = (pane: string, page: string): string | null =>
  useStateStore(comingLineStore, ({ line }) =>
    line?.pane === pane && line.pages.includes(page) ? line.text : null,
  )

/** The caret of the line that is about to come, with the letters that wait for it. Takes up no space. */
export const ComingLine = ({ pane, page }: ComingLineProps) => {
  const text = useComingText(pane, page)
  const isLastLineFree = useOutlineStore(state => {
    const shown = resolvePane(state, pane)
    // Until the page has a note, the pane still has the one before.
    return shown?.objectId === page && lastEmptyTailBlock(shown.tree, shown.scope) !== null
  })
  return text === null ? null : (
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
