/*
 * Shows the outline of one object in a pane. `OutlinePane` loads the text and enters the pane in
 * the store; once both the pane and the tree are there, `OutlineView` reads them back by the
 * pane's name and draws the rows. The store is thus the link between the two, and the view also
 * works for a pane that something else has set up. Nested outlines use the same component, handed
 * over through a port at the end.
 */
import { useEffect, useLayoutEffect, useMemo } from "react"
import { loadBody, loadingMarks } from "#data/bodies/bodyLoading.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { LoadingText } from "#editor/nextWord/ComingLine.tsx"
import { normalizePart, treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { setPane, setRefCounts } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { SelectionField } from "../selection/SelectionField.tsx"
import { type OutlinePaneProps, setNestedPane } from "../state/nestedPanePort.ts"
import { outlineContext } from "../state/outlineContext.ts"
import { OfflineUncachedNotice } from "./OfflineMarks.tsx"
import { RowList } from "./OutlineRow.tsx"
import { createPaneRows, paneRowsContext } from "./paneRows.ts"
import "./outline.css"
import { dataStore } from "#data/store/dataStore.ts"

/** Keeps the counts of references to the blocks of an object in the store. */
const useBlockRefCounts = (objectId: string): void => {
  // A new data version runs the effect again, so the counts follow changes in the data.
  const dataVersion = useOutlineStore(state => state.dataVersion)
  useEffect(() => {
    if (!objectId) return
    let isShown = true
    dataStore.blockRefCounts({ objectId }).then(
      ({ counts }) => {
        // An answer that arrives after the object has changed or the view is gone is dropped.
        // Failed requests leave the old counts in place.
        if (isShown)
          setRefCounts(objectId, new Map(counts.map(({ target_id, n }) => [target_id, n])))
      },
      () => {},
    )
    return () => {
      isShown = false
    }
  }, [objectId, dataVersion])
}

/** The rows of a pane that exists already. */
export const OutlineView = ({
  pane,
  nested = false,
}: Pick<OutlinePaneProps, "pane" | "nested">) => {
  const language = useLanguage()
  const shown = useOutlineStore(({ panes }) => panes.get(pane))
  const objectId = shown?.objectId ?? ""
  const part = normalizePart(shown?.part)
  const tree = treeKey(objectId, part)
  // Looks the scope up in the tree instead of trusting the pane. If the block is gone, this is
  // undefined and the view falls back to the whole note.
  const scope = useOutlineStore(({ trees }) => trees.get(tree)?.blocks.get(shown?.scope ?? "")?.id)
  // A pane that is zoomed into a tab shows the blocks of the tab, not the tab itself.
  const isTab = useOutlineStore(
    ({ trees }) => trees.get(tree)?.blocks.get(scope ?? "")?.kind === "tab",
  )
  const listed = useOutlineStore(({ trees }) => {
    const found = trees.get(tree)
    return found && childrenOf(found, isTab ? scope! : null)
  })
  // Zoomed into block "a", the list is just ["a"]; zoomed into a tab, it is the tab's children;
  // otherwise the top level. Memoized, so the one-element array stays the same between renders.
  const ids = useMemo(() => (scope && !isTab ? [scope] : listed), [scope, isTab, listed])
  const isSelecting = useOutlineStore(({ selection }) => selection?.pane === pane)
  const isLoading = useStateStore(loadingMarks, marks => marks.ids.has(objectId))
  const layout = useNoteLayout(objectId)
  const context = useMemo(
    () => ({ pane, objectId, tree, layout, scope }),
    [pane, objectId, tree, layout, scope],
  )
  const rows = useMemo(() => createPaneRows(pane, tree), [pane, tree])
  useBlockRefCounts(objectId)

  const isNote = !nested && part === "notes"
  // `ids` is undefined while the tree isn't in the store. An empty note has an empty list and is
  // drawn.
  if (!objectId || !ids) {
    return isNote && isLoading ? (
      <LoadingText pane={pane} page={objectId} label={translate("cloud.loadingBody")} />
    ) : null
  }
  return (
    <outlineContext.Provider value={context}>
      <paneRowsContext.Provider value={rows}>
        {isNote && <OfflineUncachedNotice objectId={objectId} />}
        <SelectionField pane={pane} />
        <div
          role="list"
          data-outline=""
          data-pane={pane}
          data-part={part}
          data-layout={layout}
          data-nested={nested ? "" : undefined}
          className={isSelecting ? "select-none" : undefined}
        >
          <RowList key={`${pane} ${tree} ${scope} ${language}`} ids={ids} />
        </div>
      </paneRowsContext.Provider>
    </outlineContext.Provider>
  )
}

/** The component that showed each pane last. Only this component may remove the pane. */
const owners = new Map<string, object>()

/** An outline with its own pane, which exists while the component is mounted. */
export const OutlinePane = ({
  pane,
  objectId,
  scope = null,
  part = "notes",
  nested = false,
}: OutlinePaneProps) => {
  // Tells the loader what the text is for: a nested pane with a scope is a "line", one without is
  // "embedded", and the rest are "opened".
  const embeds = scope ? "line" : "embedded"
  const use = nested ? embeds : "opened"
  useEffect(() => {
    loadBody(objectId, use).catch(() => {})
  }, [objectId, use])
  // A layout effect, since the rows and the caret need the pane before the page is painted.
  useLayoutEffect(() => {
    // An empty object serves as a unique identity for this run of the effect.
    const owner = {}
    owners.set(pane, owner)
    setPane(pane, { objectId, scope, ...(part !== "notes" && { part }) })
    return () => {
      // Another component has taken over the pane of this name, so removing it now would blank
      // that one.
      if (owners.get(pane) !== owner) return
      owners.delete(pane)
      setPane(pane, null)
    }
  }, [pane, objectId, scope, part])
  // Compares the object too: after a change of `objectId`, the store still holds the old one until
  // the layout effect has run.
  const isReady = useOutlineStore(
    ({ panes, trees }) =>
      panes.get(pane)?.objectId === objectId && trees.has(treeKey(objectId, part)),
  )
  return isReady ? <OutlineView pane={pane} nested={nested} /> : null
}

setNestedPane(OutlinePane)
