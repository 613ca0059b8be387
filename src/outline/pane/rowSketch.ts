import type { BlockTree, ObjectPart } from "#model/blocks/block.ts"
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { isCollapsed, walkBlocks } from "#model/blocks/treeReading.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isPhoneWidth } from "#shared/lib/platform.ts"
import { rowKind, rowLayout } from "../kinds/rowKinds.tsx"

/** What stands in for rows that aren't drawn. */
export interface RowSketch {
  readonly height: number
  /** For the browser's own search in the page. */
  readonly text: string
}

/** The width of a text in ems; Latin letters take about half of one each. */
const textWidth = (text: string): number => {
  let width = text.length / 2
  for (let index = 0; index < text.length; index++)
    if (text.charCodeAt(index) > 0x2e7f) width += 0.5
  return width
}

/** The usual column of text on a screen of this width, in pixels. */
export const columnWidth = (): number => Math.min(window.innerWidth - 40, 738)

const guessRows = (tree: BlockTree, part: ObjectPart, ids: readonly string[]): RowSketch => {
  const titleOf = (id: string) => outlineStore.getState().objects.get(id)?.title
  const width = columnWidth()
  const air = isPhoneWidth() ? 4 : 0
  const texts: string[] = []
  let height = 0
  // A list that has just lost rows is still on the page with all of them.
  const rows = ids.filter(id => tree.blocks.has(id))
  walkBlocks(tree, rows, id => {
    const block = tree.blocks.get(id)!
    const text = contentDisplayText(block.content, titleOf)
    const drawn = rowKind(block.kind).height?.(block, width)
    if (drawn !== undefined) height += drawn
    if (drawn === undefined || hasCaption(block.kind)) {
      const layout = rowLayout(block.kind, part)
      const moreLines = Math.max(0, Math.ceil((textWidth(text) * 15) / width) - 1)
      height += layout.height + moreLines * layout.line + air
    }
    texts.push(text)
    return isCollapsed(block) ? "past" : "into"
  })
  return { height, text: texts.join("\n") }
}

/** By the rows. A note that is shown again is as high as before, so its scroll position holds. */
const known = new WeakMap<readonly string[], { readonly height: number; readonly text?: string }>()

/** The text may be another one by the time that the rows are sketched. */
export const rememberHeight = (ids: readonly string[], height: number): void =>
  void known.set(ids, { height })

export const forgetHeight = (ids: readonly string[]): void => void known.delete(ids)

/** The rows with everything that is unfolded under them. */
export const sketchRows = (
  tree: BlockTree,
  part: ObjectPart,
  ids: readonly string[],
): RowSketch => {
  const last = known.get(ids)
  if (last?.text !== undefined) return last as RowSketch
  const sketch = { ...guessRows(tree, part, ids), ...last }
  known.set(ids, sketch)
  return sketch
}
