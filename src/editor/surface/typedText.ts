import { loadPart } from "#data/notes/bodyLoading.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { isPlainEmpty } from "#model/ops/blockContent.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"

/**
 * Puts what was typed for a note before it was there into its first lines. A caret that stands there
 * goes behind it, as it does when that line took none and was selected.
 */
export const writeTypedText = async (
  objectId: string,
  text: string,
  part: ObjectPart = "notes",
): Promise<void> => {
  await loadPart(objectId, part)
  const key = treeKey(objectId, part)
  const tree = outlineStore.getState().trees.get(key)
  const [first] = tree ? childrenOf(tree, null) : []
  if (!tree || first === undefined) return
  const lineCount = text.split("\n").length
  const isEmpty = isPlainEmpty(tree.blocks.get(first)!)
  const blocks = text.split("\n").map(line => ({ content: textToContent(line) }))
  if (isEmpty) {
    dispatch({ type: "setContent", id: first, ...blocks.shift()! }, undefined, { objectId, part })
  }
  if (blocks.length) {
    dispatch({ type: "insertAfter", afterId: first, blocks }, undefined, { objectId, part })
  }
  const { editing, selection, trees } = outlineStore.getState()
  const last = childrenOf(trees.get(key)!, null)[isEmpty ? lineCount - 1 : lineCount]
  const pane = editing?.id === first ? editing.pane : selection?.head === first && selection.pane
  if (pane && last) setEditing({ pane, id: last, caret: "end" })
}
