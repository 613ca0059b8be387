import { loadBody } from "#data/notes/bodyLoading.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { isPlainEmpty } from "#model/ops/blockContent.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"

/**
 * Puts what was typed for a note before it was there into its first lines. A caret that stands there
 * goes behind it.
 */
export const writeTypedText = async (objectId: string, text: string): Promise<void> => {
  await loadBody(objectId)
  const tree = outlineStore.getState().trees.get(objectId)
  const [first] = tree ? childrenOf(tree, null) : []
  if (!tree || first === undefined) return
  const lineCount = text.split("\n").length
  const isEmpty = isPlainEmpty(tree.blocks.get(first)!)
  const blocks = text.split("\n").map(line => ({ content: textToContent(line) }))
  if (isEmpty) {
    dispatch({ type: "setContent", id: first, ...blocks.shift()! }, undefined, { objectId })
  }
  if (blocks.length) {
    dispatch({ type: "insertAfter", afterId: first, blocks }, undefined, { objectId })
  }
  const { editing, trees } = outlineStore.getState()
  const last = childrenOf(trees.get(objectId)!, null)[isEmpty ? lineCount - 1 : lineCount]
  if (editing?.id === first && last) setEditing({ ...editing, id: last, caret: "end" })
}
