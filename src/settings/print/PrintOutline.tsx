/*
 * Renders a list of blocks as nested lists for print: for each block its marker, its content and
 * then its children. The component calls itself for the children, so each level numbers its blocks
 * on its own. The print context decides whether blocks without a special marker get a bullet.
 */
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { PrintBlock } from "./PrintBlock.tsx"
import { usePrintContext } from "./printContext.ts"

/** Each run of numbered blocks counts from 1. */
const numbersOf = (blocks: readonly BlockSpec[]): number[] => {
  let last = 0
  return blocks.map(({ kind }) => (last = kind === "numbered" ? last + 1 : 0))
}

const markerOf = (kind: string | undefined, number: number, isDocument: boolean): string => {
  if (kind === "numbered") return `${number}.`
  if (kind === "todo" || kind === "guideStep") return "☐"
  if (kind === "done") return "☑"
  // In a document, other kinds than bullets get an empty text, which also leaves out the marker's
  // element.
  return isDocument && kind !== "bullet" ? "" : "•"
}

/** Blocks with everything under them; folded ones are open. */
export const PrintOutline = ({ blocks }: { readonly blocks: readonly BlockSpec[] }) => {
  const { isDocument } = usePrintContext()
  // Also keeps an empty list of children from printing an empty `ul`.
  if (!blocks.length) return null
  const numbers = numbersOf(blocks)
  return (
    <ul className="print-outline">
      {blocks.map((block, index) => {
        const { kind, content, children } = block
        const marker = markerOf(kind, numbers[index]!, isDocument)
        return (
          <li key={index} className="print-block">
            <div className="print-line" data-kind={kind}>
              {marker && (
                <span aria-hidden className="print-marker">
                  {marker}
                </span>
              )}
              <div
                className="print-content"
                lang={kind === "code" ? undefined : textLanguageHint(contentPlainText(content))}
              >
                <PrintBlock block={block} />
              </div>
            </div>
            {kind !== "tabs" && children && <PrintOutline blocks={children} />}
          </li>
        )
      })}
    </ul>
  )
}
