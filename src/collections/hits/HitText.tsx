import { dimTitlePrefix } from "#model/titles/titlePaths.ts"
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
  const isCut = segments[0]?.text === "…" && !text.startsWith("…")
  const shown = isCut ? segments.slice(1) : segments
  const start = text.length - shown.reduce((sum, segment) => sum + segment.text.length, 0)
  // What was cut off counts for where the path ends.
  const before = { text: text.slice(0, start), hit: false }
  const runs = dimTitlePrefix(
    path ? text : "",
    [before, ...shown].map((run, at) => ({ ...run, at })),
  )
  return (
    <>
      {isCut && <span>…</span>}
      {runs.map(({ text: part, hit, dim, at }) => {
        if (at === 0) return null
        const Element = hit ? "mark" : "span"
        return (
          <Element
            key={`${at}${dim}`}
            className={classNames(
              hit && "rounded-[2px] bg-find-hit text-inherit",
              dim && (hit ? "opacity-70" : "opacity-55"),
            )}
          >
            {part}
          </Element>
        )
      })}
    </>
  )
}
