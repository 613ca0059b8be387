import { loadPart } from "#data/notes/bodyLoading.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { firstLineOf, isPlainEmpty } from "#model/ops/blockContent.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"

const linesOf = (text: string) => text.split("\n").map(line => ({ content: textToContent(line) }))

/**
 * Adds it to a note that has yet to be read, at once: that may take days on a new device, and the page may
 * be closed long before.
 */
export const writeUnread = async (
  objectId: string,
  text: string,
  part: ObjectPart = "notes",
): Promise<void> => {
  const now = Date.now()
  const tree = treeFromSpecs(linesOf(text), now)
  // The note may have lines elsewhere, which these follow and are not mixed with.
  const upserts = childrenOf(tree, null).map((id, index) => {
    const sortKey = keyOfMoment(now + index)
    return blockToRow({ ...tree.blocks.get(id)!, sortKey }, objectId, part)
  })
  await dataStore.apply({ objectId, upserts, deletes: [] })
}

/**
 * Puts what was typed for a note before it was there into its first lines. A caret that stands there
 * goes behind it, as it does when that line took none and was selected.
 */
export const writeTypedText = async (
  objectId: string,
  text: string,
  part: ObjectPart = "notes",
): Promise<void> => {
  const lines = linesOf(text)
  const key = treeKey(objectId, part)
  const { saveState, trees: loaded } = outlineStore.getState()
  if (saveState === "loading" && !loaded.has(key)) {
    await writeUnread(objectId, text, part)
    return
  }
  await loadPart(objectId, part)
  const tree = outlineStore.getState().trees.get(key)
  const line = tree && firstLineOf(tree)
  const isFree = line !== undefined && isPlainEmpty(tree!.blocks.get(line)!)
  const first = isFree ? line : tree && childrenOf(tree, null)[0]
  // While notes are being merged none is read.
  if (!tree || first === undefined) return writeUnread(objectId, text, part)
  const isEmpty = isPlainEmpty(tree.blocks.get(first)!)
  const blocks = isEmpty ? lines.slice(1) : lines
  if (isEmpty) {
    dispatch({ type: "setContent", id: first, ...lines[0]! }, undefined, { objectId, part })
  }
  if (blocks.length) {
    dispatch({ type: "insertAfter", afterId: first, blocks }, undefined, { objectId, part })
  }
  const { editing, selection, trees } = outlineStore.getState()
  const written = trees.get(key)!
  const beside = childrenOf(written, written.blocks.get(first)?.parentId ?? null)
  const last = beside[beside.indexOf(first) + blocks.length]
  const pane = editing?.id === first ? editing.pane : selection?.head === first && selection.pane
  if (pane && last) setEditing({ pane, id: last, caret: "end" })
}
