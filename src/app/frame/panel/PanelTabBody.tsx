import { type RefObject, useEffect, useLayoutEffect, useState } from "react"
import {
  movePanelTab,
  type PanelTabRecord,
  panelPaneKey,
  panelTabPositionKey,
  updatePanelTab,
} from "#core/navigation/tabs/panel.ts"
import { keepScrollPosition } from "#core/navigation/tabs/scrollPositions.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { findLivingNote } from "#data/store/refBlocks.ts"
import { normalizePart, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"

const partOf = (part: ObjectPart) => (part === "notes" ? {} : { part })

/** Stores the pane's zoom in the tab, if that block still exists. */
const settleZoom = (tab: PanelTabRecord): void => {
  const pane = panelPaneKey(tab.id)
  const { panes, trees } = outlineStore.getState()
  const shown = panes.get(pane)
  if (!shown) return
  const part = normalizePart(shown.part)
  const tree = trees.get(treeKey(tab.objectId, part))
  if (!tree) setPane(pane, { objectId: tab.objectId, scope: null })
  else if (shown.scope && !tree.blocks.has(shown.scope)) setPane(pane, { ...shown, scope: null })
  else if (shown.scope !== tab.scope || part !== normalizePart(tab.part)) {
    updatePanelTab(tab.id, { scope: shown.scope, part: part === "notes" ? undefined : part })
  }
}

interface PanelTabBodyProps {
  readonly tab: PanelTabRecord
  readonly scroller: RefObject<HTMLElement | null>
}

/** The note of a tab. Its pane exists while the tab is shown. */
export const PanelTabBody = ({ tab, scroller }: PanelTabBodyProps) => {
  const { id: tabId, objectId, blockId, scope } = tab
  const pane = panelPaneKey(tabId)
  const [prepared, setPrepared] = useState<Pick<PanelTabRecord, "objectId" | "blockId"> | null>(
    null,
  )
  const isThere = useOutlineStore(({ objects }) => objects.has(objectId))
  const isLoaded = useOutlineStore(({ trees }) => trees.has(objectId))
  const trees = useOutlineStore(state => state.trees)
  const shown = useOutlineStore(({ panes }) => panes.get(pane))

  // `scope` isn't listed: zooming in the pane changes it, and needs no loading.
  useEffect(() => {
    if (!isThere) return
    let isWanted = true
    const prepare = async () => {
      const note = await findLivingNote({ objectId, blockId: blockId ?? scope })
      if (!isWanted) return
      if (note && note !== objectId) {
        movePanelTab(tabId, note)
        return
      }
      await loadBody(objectId)
      if (isWanted) setPrepared({ objectId, blockId })
    }
    // If the note can't be loaded, the tab stays empty and can be opened again.
    prepare().catch(() => {})
    return () => {
      isWanted = false
    }
  }, [isThere, tabId, objectId, blockId])

  // The pane begins with the zoom of the tab; afterwards the tab follows the pane.
  useLayoutEffect(() => {
    setPane(pane, {
      objectId,
      scope,
      ...(scope && partOf(normalizePart(tab.part))),
    })
    return () => setPane(pane, null)
  }, [pane, objectId])

  // The tab forgets its block once that has been shown.
  const isPrepared = prepared?.objectId === objectId && (!blockId || prepared.blockId === blockId)
  const isReady = isLoaded && shown?.objectId === objectId && isPrepared

  useLayoutEffect(() => {
    if (!isReady || !scroller.current) return
    return keepScrollPosition(scroller.current, panelTabPositionKey(tab))
  }, [isReady, scroller, tab])
  useLayoutEffect(() => {
    if (!isReady) return
    if (!blockId) {
      settleZoom(tab)
      return
    }
    setPane(pane, { objectId, scope: null })
    revealBlockInPane(blockId, pane)
    updatePanelTab(tabId, { blockId: undefined, scope: null })
  }, [isReady, tab, shown, trees])

  const tracking = usePaneFocusTracking(objectId, isReady, pane, true)
  if (!isReady) return null
  return (
    <div data-panel-object={objectId} {...tracking}>
      <ObjectPage pane={pane} objectId={objectId} zoom={shown.scope} />
    </div>
  )
}
