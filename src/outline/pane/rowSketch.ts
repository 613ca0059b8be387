import type { BlockTree, ObjectPart } from "#model/blocks/block.ts"
import { walkBlocks } from "#model/blocks/treeReading.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { rowLayout } from "./rowLayout.ts"

/** What stands in for rows that aren't drawn. */
export interface RowSketch {
  readonly height: number
  /** For the browser's own search in the page. */
  readonly text: string
}

/** The width of the text in ems; Latin letters take about half of one each. */
const textWidth = (text: string): number => {
  let width = text.length / 2
  for (let index = 0; index < text.length; index++)
    if (text.charCodeAt(index) > 0x2e7f) width += 0.5
  return width
}

/** The usual column on a screen of this width, in pixels. */
const columnWidth = (): number => Math.min(window.innerWidth - 40, 738)

const em = 15

export const sketchRows = (
  tree: BlockTree,
  part: ObjectPart,
  ids: readonly string[],
): RowSketch => {
  const titleOf = (id: string) => outlineStore.getState().objects.get(id)?.title
  const column = columnWidth()
  const texts: string[] = []
  let height = 0
  walkBlocks(tree, ids, id => {
    const block = tree.blocks.get(id)!
    const text = contentDisplayText(block.content, titleOf)
    const layout = rowLayout(block.kind, part)
    const lines = Math.ceil((textWidth(text) * em * layout.line) / 24 / column) || 1
    height += layout.height + (lines - 1) * layout.line
    texts.push(text)
    return block.collapsed ? "past" : "into"
  })
  return { height, text: texts.join("\n") }
}
