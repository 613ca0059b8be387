/** Copying, cutting and pasting whole blocks together with their children. */
import { flushSync } from "react-dom"
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { markdownLookups } from "#data/objects/findObjects.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { loadRefBlocks } from "#data/store/refBlocks.ts"
import {
  issueCutToken,
  pastedBlocks,
  readPastedBlocks,
  writeBlocksToClipboard,
} from "#editor/content/blockClipboard.ts"
import { clipboardHasFiles } from "#editor/content/clipboardFiles.ts"
import { resolvePastedLinks } from "#editor/keys/pasteInline.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { listNumber } from "#model/blocks/listNumbers.ts"
import { subtreeIds, topLevelBlocks } from "#model/blocks/treeReading.ts"
import { contentRefs } from "#model/content/contentText.ts"
import { knownBlock, type ResolvedPane } from "#model/store/outlineState.ts"
import { dispatchAndSelect, outlineStore } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { pictureData, preparePictures } from "../kinds/image/pictureData.ts"
import { deleteSelected, type SelectedBlocks, selectedBlocks } from "./selectedBlocks.ts"

const isDocument = ({ objectId }: ResolvedPane): boolean => noteLayoutOf(objectId) === "document"

/** Reads what other programs need of the selected blocks: their pictures, and the texts of references. */
const prepareCopy = (): void => {
  // Read when the timer fires, not when the selection changed, so it is the latest selection that
  // gets prepared.
  const selected = selectedBlocks()
  if (!selected) return void preparePictures([])
  const { tree } = selected.pane
  // Reduced to the top-level blocks first, so that a child selected with its parent isn't gathered
  // twice. Children that are not selected themselves are included, because they are copied too.
  const blocks = topLevelBlocks(tree, selected.ids).flatMap(id =>
    subtreeIds(tree, id).map(inside => tree.blocks.get(inside)!),
  )
  const references = blocks.flatMap(({ content }) => contentRefs(content).blocks)
  const unknown = references.filter(id => knownBlock(outlineStore.getState(), id) === undefined)
  // Loaded ahead because a copy event takes its data only while its handler runs and can't wait
  // for a request. If loading fails, the blocks can still be copied.
  if (unknown.length) loadRefBlocks(unknown).catch(() => {})
  void preparePictures(
    blocks.flatMap(({ kind, props }) => (kind === "image" ? textOf(props?.assetId) : [])),
  )
}

let preparing = 0

// Compares the list by identity, so changes elsewhere in the store don't restart the timer.
outlineStore.subscribe(({ selectedList }, previous) => {
  if (selectedList === previous.selectedList) return
  // A selection that is being drawn changes with every line.
  clearTimeout(preparing)
  // If the selection grows by ten lines at 20 ms each, this runs once, 50 ms after the last of
  // them.
  preparing = window.setTimeout(prepareCopy, 50)
})

/** The blocks in the form in which they are written to the clipboard. */
export const blocksToCopy = (pane: ResolvedPane, ids: readonly string[], keepIds = false) => ({
  specs: specsFromTree(pane.tree, topLevelBlocks(pane.tree, ids), keepIds),
  ctx: { ...markdownLookups, imageData: pictureData() },
  document: isDocument(pane),
})

/**
 * Passes no cut token and leaves out the ids, so these blocks are pasted as new ones.
 */
export const copySelected = ({ pane, ids }: SelectedBlocks, clipboard: DataTransfer): void => {
  const { specs, ctx, document } = blocksToCopy(pane, ids)
  writeBlocksToClipboard(clipboard, specs, ctx, undefined, document)
}

/**
 * The clipboard is filled before the blocks are deleted. The specs keep their ids, so that a first
 * paste can put the same blocks elsewhere.
 */
export const cutSelected = (selected: SelectedBlocks, clipboard: DataTransfer): void => {
  const { tree } = selected.pane
  const ids = topLevelBlocks(tree, selected.ids)
  const { specs, ctx, document } = blocksToCopy(selected.pane, ids, true)
  // The token covers the children as well, since they leave the note together with their parents.
  const token = issueCutToken(ids.flatMap(id => subtreeIds(tree, id)))
  writeBlocksToClipboard(clipboard, specs, ctx, token, document)
  deleteSelected(selected)
}

/**
 * Inserts the content of the clipboard below the selected blocks. False if it contains nothing that
 * could become a block.
 */
export const pasteAfterSelected = (
  { pane, ids, head }: SelectedBlocks,
  clipboard: DataTransfer,
): boolean => {
  // Files come before any text in the clipboard. The paste counts as handled even if there is no
  // place for them, and the import goes on after the return.
  if (clipboardHasFiles(clipboard)) {
    const target = mediaTarget(head, pane.pane)
    if (target) void importFiles(clipboard.files, target)
    return true
  }
  // For a parent selected down to its last child this is the parent, so the paste goes below the
  // whole subtree. There is always one, as selectedBlocks never returns an empty list.
  const afterId = topLevelBlocks(pane.tree, ids).at(-1)!
  const isInList = pane.tree.blocks.get(afterId)?.kind === "numbered"
  // Pasted text continues a numbered list: below item 3 it starts at 4, and below any other kind
  // of block at 1.
  const firstNumber = isInList ? listNumber(pane.tree, afterId) + 1 : 1
  const read = readPastedBlocks(clipboard, { bullets: isDocument(pane), firstNumber })
  if (!read) return false
  // Takes the trees of all notes as they are now, not just the one of this pane, because cut
  // blocks may come from another note or be back there after an undo.
  const blocks = resolvePastedLinks(pastedBlocks(read, outlineStore.getState().trees))
  flushSync(() => dispatchAndSelect({ type: "insertAfter", afterId, blocks }, pane.pane))
  return true
}
