/*
 * Draws a single block of an earlier version as a row with a glyph, an optional media label and
 * the block's content. The kind alone picks glyph, text style and label, and a changed block gets
 * a tinted background.
 */
import type { ReactNode } from "react"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { historyMediaLabels } from "./historySnapshot.ts"

const glyphOf = (kind: string): string => {
  if (kind === "todo") return "☐"
  if (kind === "done") return "☑"
  // Headings are recognised by their first letter, so a new kind that starts with "h" would lose
  // its bullet as well.
  return kind === "divider" || kind.startsWith("h") ? "" : "•"
}

/**
 * Kinds without an entry are drawn as normal text.
 */
const looks: Readonly<Record<string, string>> = {
  h2: "text-lg/7 font-semibold",
  h3: "text-base/6 font-semibold",
  h4: "font-semibold",
  quote: "border-s-2 border-border ps-2.5 text-muted-foreground",
  code: "font-mono text-compact whitespace-pre-wrap",
  done: "text-muted-foreground line-through",
}

interface PastBlockLineProps {
  readonly content: InlineContent
  readonly kind?: string | undefined
  readonly isChanged?: boolean
}

/** One block of an earlier version, in the simplest look of its kind. */
export const PastBlockLine = ({ content, kind = "", isChanged = false }: PastBlockLineProps) => {
  // The own-property check keeps a kind that shares its name with an inherited object member from
  // being taken for a label.
  const media = Object.hasOwn(historyMediaLabels, kind) && historyMediaLabels[kind]
  // A media block without content becomes false here, which also drops the separator after its
  // label.
  const text: ReactNode = (!media || content.length > 0) && <InlineContentView content={content} />
  return (
    <div className="flex gap-2">
      <span aria-hidden className="w-4 flex-none text-center text-muted-foreground">
        {glyphOf(kind)}
      </span>
      <div
        data-history-changed={isChanged ? "" : undefined}
        className={classNames(
          "min-w-0 flex-1 [overflow-wrap:anywhere]",
          looks[kind],
          isChanged && "-mx-1 rounded-sm bg-warning/14 px-1",
        )}
      >
        {kind === "divider" ? <hr className="my-2.5 border-border" /> : null}
        {media && (
          <span className="text-muted-foreground">
            {translate(media)}
            {text && " · "}
          </span>
        )}
        {kind !== "divider" && text}
      </div>
    </div>
  )
}
