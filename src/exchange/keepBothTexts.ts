import { joinEdits } from "#model/content/joinEdits.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import type { mergeRow } from "./mergeRow.ts"

interface Line {
  readonly content?: string | number | null
}

/**
 * If the user has written both texts, in two tabs that didn't show each other's yet, the merged line gets
 * both of them. `seen` is the line from which `edited` was made.
 */
export const keepBothTexts = <Row extends object>(
  merged: ReturnType<typeof mergeRow<Row>>,
  { seen, stored, edited }: Readonly<Record<"seen" | "stored" | "edited", Line>>,
): typeof merged => {
  const { content, ...aside } = merged.aside
  if (content === undefined || "kind" in aside || "props" in aside) return merged
  const textOf = (line: Line) => readStoredContent(String(line.content ?? "[]"))
  const joined = joinEdits(textOf(seen), textOf(stored), textOf(edited))
  return { row: { ...merged.row, content: JSON.stringify(joined) }, aside }
}
