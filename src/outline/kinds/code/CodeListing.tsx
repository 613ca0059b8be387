/*
 * Renders code as one block element per line, with a span around each highlighted piece. The text
 * is split into coloured lines, and beyond a limit the listing is folded by a CSS class and gets a
 * button that toggles it. The find state can unfold it too, when the active match is in this
 * block.
 */
import { ChevronDown } from "lucide-react"
import { useMemo, useState } from "react"
import {
  highlightTokens,
  splitCodeLines,
  useHighlighterReady,
} from "#editor/view/codeHighlighter.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { findStore } from "../../find/findState.ts"

/** Longer code is folded to this many lines. */
export const CODE_FOLD_LINES = 20

interface CodeListingProps {
  readonly id: string
  readonly text: string
  readonly lang: string
}

/** The code while nobody edits it: in colours, and folded when it is long. */
export const CodeListing = ({ id, text, lang }: CodeListingProps) => {
  const isReady = useHighlighterReady()
  // The callback doesn't read isReady; it is a dependency so that the tokens are computed again
  // once the highlighter has loaded.
  const lines = useMemo(
    () => splitCodeLines(text, highlightTokens(text, lang)),
    [text, lang, isReady],
  )
  const [isUnfolded, setUnfolded] = useState(false)
  const isFound = useStateStore(findStore, ({ activeCodeBlockId }) => activeCodeBlockId === id)
  // Setting state while rendering makes React render again at once, and the check of isUnfolded
  // ends the loop. The block can't be folded while it is the active one, and stays unfolded
  // afterwards.
  if (isFound && !isUnfolded) setUnfolded(true)

  if (!text) {
    return <pre className="text-muted-foreground">{translate("codeBlock.emptyCodeBlock")}</pre>
  }
  // 20 lines show in full, 21 are folded. Folded lines are still in the page.
  const isLong = lines.length > CODE_FOLD_LINES
  return (
    <>
      <pre
        data-slot="code-block-content"
        className={isLong && !isUnfolded ? "code-folded" : undefined}
      >
        {lines.map((line, index) => (
          <span key={index} data-slot="code-block-line-content" className="block">
            {line.length
              ? line.map(({ text: piece, className }, place) =>
                  className ? (
                    <span key={place} className={className}>
                      {piece}
                    </span>
                  ) : (
                    piece
                  ),
                )
              : "\n"}
          </span>
        ))}
      </pre>
      {isLong && (
        <button
          type="button"
          aria-expanded={isUnfolded}
          className="code-fold"
          onClick={() => setUnfolded(!isUnfolded)}
        >
          <ChevronDown aria-hidden />
          {isUnfolded
            ? translate("codeBlock.showLess")
            : translate("codeBlock.showAllLines", { count: lines.length })}
        </button>
      )}
    </>
  )
}
