import type { FindHost } from "#core/navigation/notes/findHost.ts"
import { objectParts } from "#model/blocks/block.ts"
import { partPaneKey, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { findStore } from "../state/findState.ts"

/** Selects the block that was being edited before, so that the keys go on from there. */
export const closeFindBar = (host: Pick<FindHost, "host"> | null): void => {
  const { restoreFocusBlockId: id } = findStore.getState()
  findStore.setState({ open: false, activeCodeBlockId: null, restoreFocusBlockId: null })
  if (!id || !host) return
  const pane = objectParts
    .map(part => partPaneKey(host.host, part))
    .find(key => resolvePane(outlineStore.getState(), key)?.tree.blocks.has(id))
  if (pane) setSelection({ anchor: id, head: id }, pane)
}
