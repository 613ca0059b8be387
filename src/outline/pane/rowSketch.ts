import type { BlockTree, ObjectPart } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { isCollapsed, walkBlocks } from "#model/blocks/treeReading.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isPhoneWidth } from "#shared/lib/platform.ts"
import { rowKind, rowLayout } from "../kinds/rowKinds.tsx"

/** The placeholder for rows that aren't drawn. */
export interface RowSketch {
  /** How many rows it stands for, with those under them. */
  readonly rows: number
  readonly height: number
  /** The text of the rows, for the browser's own search. */
  readonly text: string
}

/** The width of a text in ems. Latin letters count half an em. */
const textWidth = (text: string): number => {
  let width = text.length / 2
  for (let index = 0; index < text.length; index++)
    if (text.charCodeAt(index) > 0x2e7f) width += 0.5
  return width
}

/** On a phone: the margins of the page, and the bullet. */
const besideText = 57

/** The width of a column of text on this screen, in pixels. */
export const columnWidth = (): number => Math.min(window.innerWidth - besideText, 738)

const guessRows = (tree: BlockTree, part: ObjectPart, ids: readonly string[]): RowSketch => {
  const titleOf = (id: string) => outlineStore.getState().objects.get(id)?.title
  const width = columnWidth()
  const air = isPhoneWidth() ? 4 : 0
  const texts: string[] = []
  let height = 0
  // A removed block may still be in the list that is being drawn.
  const rows = ids.filter(id => tree.blocks.has(id))
  walkBlocks(tree, rows, id => {
    const block = tree.blocks.get(id)!
    const text = contentDisplayText(block.content, titleOf)
    const drawn = rowKind(block.kind).height?.(block, width)
    if (drawn !== undefined) height += drawn
    if (drawn === undefined || kindHolds(block.kind, "caption")) {
      const layout = rowLayout(block.kind, part)
      const moreLines = Math.max(0, Math.ceil((textWidth(text) * 15) / width) - 1)
      height += layout.height + moreLines * layout.line + air
    }
    texts.push(text)
    return isCollapsed(block) ? "past" : "into"
  })
  return { rows: texts.length, height, text: texts.join("\n") }
}

/**
 * Measured heights of rows, so that a note that is opened again is as high as before and keeps its
 * scroll position.
 */
const known = new WeakMap<readonly string[], Pick<RowSketch, "height"> & Partial<RowSketch>>()

/** Only the height, since the text may change before the rows are removed. */
export const rememberHeight = (ids: readonly string[], height: number): void =>
  void known.set(ids, { height })

export const forgetHeight = (ids: readonly string[]): void => void known.delete(ids)

/** The placeholder for the rows with all their visible children. */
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
