/*
 * Draws blocks as nested lists with printed markers. PrintOutline works out the numbers of one
 * level, picks a marker for each block and leaves the content to PrintBlock, then calls itself for
 * the children. Whether a task is done and whether plain blocks get a bullet depends on the print
 * context, so it must be used inside the provider.
 */
import { isGuideStepDone } from "#guides/guideStepDone.ts"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { taskLinkTarget, taskStatusOf } from "#model/tasks/taskModel.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { PrintBlock } from "./PrintBlock.tsx"
import { type PrintContext, usePrintContext } from "./printContext.ts"
import type { Objects } from "./printDocument.ts"

/** Each run of numbered blocks counts from 1. */
const numbersOf = (blocks: readonly BlockSpec[]): number[] => {
  // Any other kind resets the count: numbered, numbered, text, numbered gives 1, 2, 0, 1. The 0 is
  // never printed, as only numbered blocks use their number.
  let last = 0
  return blocks.map(({ kind }) => (last = kind === "numbered" ? last + 1 : 0))
}

/** A task that is no object yet is still to be done. */
const isTaskDone = (content: InlineContent, objects: Objects): boolean => {
  // Content without a link target is looked up under an empty id.
  const task = objects.get(taskLinkTarget(content) ?? "")
  return task !== undefined && taskStatusOf(task) === "done"
}

/**
 * Props can be missing or hold other types, so both are checked before the lookup; without them
 * the step counts as open.
 */
const isStepDone = ({ guide, step }: BlockProps = {}): boolean =>
  typeof guide === "string" && typeof step === "string" && isGuideStepDone(guide, step)

const markerOf = (
  { kind, content, props }: BlockSpec,
  number: number,
  { objects, documentLayout }: Pick<PrintContext, "objects" | "documentLayout">,
): string => {
  switch (kind) {
    case "numbered":
      return `${number}.`
    case "todo":
      return "☐"
    case "guideStep":
      return isStepDone(props) ? "☑" : "☐"
    case "done":
      return "☑"
    case "task":
      return isTaskDone(content, objects) ? "☑" : "☐"
    default:
      // In the document layout only real bullets keep their sign, and other blocks read as plain
      // paragraphs. An empty marker also leaves out its element.
      return documentLayout && kind !== "bullet" ? "" : "•"
  }
}

/** Blocks with everything under them; folded ones are open. */
export const PrintOutline = ({ blocks }: { readonly blocks: readonly BlockSpec[] }) => {
  const context = usePrintContext()
  if (!blocks.length) return null
  const numbers = numbersOf(blocks)
  return (
    <ul className="print-outline">
      {blocks.map((block, index) => {
        // The children of tabs aren't listed below the block; PrintBlock gets the whole block,
        // including them.
        const { kind, content, children } = block
        const marker = markerOf(block, numbers[index]!, context)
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
