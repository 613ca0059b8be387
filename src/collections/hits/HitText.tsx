import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { hitSnippet } from "./matchRanges.ts"

interface HitTextProps {
  readonly text: string
  readonly query: string
  /** The text is a title: the path above it steps back. */
  readonly path?: boolean
  readonly context?: number
}

/** A text cut to where the query occurs in it, with the places marked. */
export const HitText = ({ text, query, path = false, context }: HitTextProps) => {
  const segments = hitSnippet(text, query, context)
  const parentLength = path ? splitTitleParent(text).parent.length : 0
  const isCut = segments[0]?.text === "…" && !text.startsWith("…")
  let at = isCut ? text.length - segments.slice(1).reduce((sum, s) => sum + s.text.length, 0) : 0
  return segments.flatMap(({ text: part, hit }, index) => {
    const isEllipsis = isCut && index === 0
    const dimmed = isEllipsis ? 0 : Math.min(part.length, Math.max(0, parentLength - at))
    if (!isEllipsis) at += part.length
    return [
      { text: part.slice(0, dimmed), isDim: true },
      { text: part.slice(dimmed), isDim: false },
    ].flatMap(run => {
      if (!run.text) return []
      const Element = hit ? "mark" : "span"
      return (
        <Element
          key={`${index}${run.isDim}`}
          className={classNames(
            hit && "rounded-[2px] bg-find-hit text-inherit",
            run.isDim && (hit ? "opacity-70" : "opacity-55"),
          )}
        >
          {run.text}
        </Element>
      )
    })
  })
}
