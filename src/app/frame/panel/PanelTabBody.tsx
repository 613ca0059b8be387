import { type RefObject, useEffect, useLayoutEffect, useState } from "react"
import {
  movePanelTab,
  type PanelTabRecord,
  panelPaneKey,
  panelTabPositionKey,
  updatePanelTab,
} from "#core/navigation/tabs/panel.ts"
import { keepScrollPosition } from "#core/navigation/tabs/scrollPositions.ts"
import { prepareNote, rereadMarks } from "#data/bodies/bodyLoading.ts"
import { findLivingNote, longestSearchMs } from "#data/store/refBlocks.ts"
import { normalizePart, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { partOfBlock } from "#model/store/outlineState.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { ObjectPage } from "#objects/page/ObjectPage.tsx"
import { usePaneFocusTracking } from "#objects/page/usePaneFocusTracking.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { endsWithin } from "#shared/lib/pause.ts"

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

interface PreparedTab extends Pick<PanelTabRecord, "objectId" | "blockId"> {
  /** Whether the block can still turn out to be in another note. */
  readonly isSearching: boolean
}

interface PanelTabBodyProps {
  readonly tab: PanelTabRecord
  readonly scroller: RefObject<HTMLElement | null>
}

/** The note of a tab. Its pane exists while the tab is shown. */
export const PanelTabBody = ({ tab, scroller }: PanelTabBodyProps) => {
  const { id: tabId, objectId, blockId, scope } = tab
  const pane = panelPaneKey(tabId)
  const [prepared, setPrepared] = useState<PreparedTab | null>(null)
  const isThere = useOutlineStore(({ objects }) => objects.has(objectId))
  const isLoaded = useOutlineStore(({ trees }) => trees.has(objectId))
  const trees = useOutlineStore(state => state.trees)
  const shown = useOutlineStore(({ panes }) => panes.get(pane))

  // `scope` isn't listed: zooming in the pane changes it, and needs no loading.
  useEffect(() => {
    if (!isThere) return
    let isWanted = true
    const prepare = async () => {
      let isSearching = true
      const search = findLivingNote({ objectId, blockId: blockId ?? scope }).then(note => {
        isSearching = false
        const isElsewhere = note !== undefined && note !== objectId
        if (isWanted && isElsewhere) movePanelTab(tabId, note)
        if (isWanted) setPrepared(last => last && { ...last, isSearching })
      })
      await endsWithin(search, longestSearchMs)
      if (!isWanted) return
      const showPage = () => setPrepared({ objectId, blockId, isSearching })
      const show = await prepareNote(objectId, showPage)
      if (isWanted) await show()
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
  const isShown = shown?.objectId === objectId && isPrepared
  const isReady = isLoaded && isShown
  const isTextAwaited = useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))
  const isBlockHere = (id: string | null | undefined) => partOfBlock(trees, objectId, id) !== null
  const block = blockId ?? shown?.scope
  const isBlockComing =
    Boolean(block) && !isBlockHere(block) && (isTextAwaited || prepared?.isSearching)

  useLayoutEffect(() => {
    if (!isReady || !scroller.current) return
    return keepScrollPosition(scroller.current, panelTabPositionKey(tab))
  }, [isReady, scroller, tab])
  useLayoutEffect(() => {
    if (!isReady || isBlockComing) return
    if (!blockId) {
      settleZoom(tab)
      return
    }
    // If the block comes after its note, the user may be writing there already.
    if (outlineStore.getState().editing?.pane !== pane) {
      setPane(pane, { objectId, scope: null })
      revealBlockInPane(blockId, pane)
    }
    updatePanelTab(tabId, { blockId: undefined, scope: null })
  }, [isReady, isBlockComing, tab, shown, trees])

  const tracking = usePaneFocusTracking(objectId, isReady, pane, true)
  if (!isShown) return null
  return (
    <div data-panel-object={objectId} {...tracking}>
      <ObjectPage
        pane={pane}
        objectId={objectId}
        zoom={isBlockHere(shown.scope) ? shown.scope : null}
      />
    </div>
  )
}
