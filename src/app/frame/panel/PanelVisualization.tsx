/** The views of the panel beside its tabs: the structure tree, related notes and the graph. */
import {
  ChartNetwork,
  ListTree,
  LocateFixed,
  type LucideIcon,
  NotebookText,
  Orbit,
} from "lucide-react"
import { useEffect } from "react"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { usePanelNoteTarget } from "#core/navigation/notes/currentNote.ts"
import { useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import {
  type PanelTool,
  type PanelView,
  panelStore,
  panelView,
  panelViewLabels,
} from "#core/navigation/tabs/panel.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { graphCenterStore, seeGraphObject, setGraphCenter } from "#model/store/graphCenter.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { panelTools } from "../frameParts.tsx"

interface PanelViewLook {
  readonly label: MessageKey
  readonly icon: LucideIcon
  readonly shortcut?: CommandId
}

/** In the order of their buttons. */
const panelViewLooks: Readonly<Record<PanelView, PanelViewLook>> = {
  notes: { label: panelViewLabels.notes, icon: NotebookText },
  tree: { label: panelViewLabels.tree, icon: ListTree, shortcut: "pageTree" },
  related: { label: panelViewLabels.related, icon: Orbit, shortcut: "pageRelated" },
  graph: { label: panelViewLabels.graph, icon: ChartNetwork, shortcut: "pageGraph" },
}

const panelViews = Object.keys(panelViewLooks) as readonly PanelView[]

/** The views that aren't switched off. */
export const usePanelViews = (): readonly (PanelViewLook & { readonly view: PanelView })[] => {
  const relatedOn = useRelatedNotesOn()
  return panelViews
    .filter(view => view !== "related" || relatedOn)
    .map(view => ({ view, ...panelViewLooks[view] }))
}

export const usePanelView = (): PanelView => {
  const relatedOn = useRelatedNotesOn()
  return useStateStore(panelStore, ({ active, tabs }) => panelView(active, tabs, relatedOn))
}

// The notes that the views are about

const useObject = (id: string | null | undefined): ObjectRecord | null =>
  useOutlineStore(({ objects }) => (id && objects.get(id)) || null)

const useLiveObject = (id: string | null | undefined): ObjectRecord | null => {
  const object = useObject(id)
  return object && isLive(object) ? object : null
}

const canBeViewed = (object: ObjectRecord | null): object is ObjectRecord =>
  object !== null && !isBlockTemplate(object)

/** The note in the main area; null while that shows the graph of all notes. */
const usePanelMainNote = (): ObjectRecord | null => {
  const { path, id } = usePanelNoteTarget()
  return useLiveObject(path === "/graph" ? null : id)
}

/** The note in the middle of the panel's graph. */
const useWalkCenter = (): ObjectRecord | null =>
  useLiveObject(useStateStore(graphCenterStore, ({ center }) => center))

// Drawing the views

interface PanelPromptProps {
  readonly path: string
  /** The name of the view. */
  readonly view: string
}

export const PanelPrompt = ({ path, view }: PanelPromptProps) => (
  <div className="grid gap-1.5 px-6 py-14 text-center text-balance text-muted-foreground">
    {path === "/graph" ? (
      <>
        <p className="font-medium text-foreground">{translate("graphView.brainWalkTitle")}</p>
        <p>{translate("graphView.brainWalkPanelPrompt")}</p>
      </>
    ) : (
      <p>{translate("messages.graphPrompt", { view: view.toLowerCase() })}</p>
    )}
  </div>
)

/**
 * The panel's graph begins with the first note that the main area shows. Later notes don't move it,
 * unless its middle no longer exists.
 */
const useGraphWalk = (isGraph: boolean): void => {
  const main = usePanelMainNote()
  const center = useWalkCenter()
  const mainId = main?.id
  const isLost = !canBeViewed(center)
  useEffect(() => {
    if (!isGraph || !mainId) return
    const walk = graphCenterStore.getState()
    const next = seeGraphObject(walk, mainId)
    if (next !== walk) graphCenterStore.setState(next)
    if (isLost && next.center !== mainId) setGraphCenter(mainId)
  }, [isGraph, mainId, isLost])
}

/** Shows a view of the note in the main area, or of the note in the middle of the graph. */
export const PanelVisualization = ({ mode }: { readonly mode: PanelTool }) => {
  const { visible, path, id } = usePanelNoteTarget()
  const note = useObject(id)
  const main = usePanelMainNote()
  const center = useWalkCenter()
  useGraphWalk(mode === "graph")
  const View = panelTools[mode]
  if (!visible) return null
  const isRelated = mode === "related"
  const shown = isRelated ? note : mode === "graph" ? center : main
  // The view of related notes shows its own message for notes without any.
  if (path === "/graph" || !shown || !(isRelated || canBeViewed(shown))) {
    return <PanelPrompt path={path} view={translate(panelViewLooks[mode].label)} />
  }
  // The key gives each note a new view.
  return <View key={shown.id} objectId={shown.id} mainId={main?.id ?? null} />
}

export const PanelToolHeader = ({ tool }: { readonly tool: PanelTool }) => {
  const main = usePanelMainNote()
  const center = useWalkCenter()
  const { icon: Icon, label } = panelViewLooks[tool]
  const isGraph = tool === "graph"
  const hasWalkedAway = isGraph && main && center && main.id !== center.id
  const about = isGraph
    ? center && translate("rightPanel.walkFrom", { title: center.title })
    : main && translate("rightPanel.followsMain", { title: main.title })
  return (
    <div
      data-panel-tool-header=""
      className="flex h-12 flex-none items-center gap-2 px-4 text-muted-foreground"
    >
      <Icon aria-hidden />
      <h2 className="flex-none font-medium text-foreground">{translate(label)}</h2>
      <span className="min-w-0 truncate text-compact">
        {about}
        {hasWalkedAway && ` · ${translate("rightPanel.walkMainAt", { title: main.title })}`}
      </span>
      {hasWalkedAway && (
        <IconButton
          label={translate("rightPanel.walkRestart")}
          detail={translate("rightPanel.walkRestartHint", { title: main.title })}
          keys={shortcutHint("pageGraph")}
          className="ms-auto"
          onClick={() => setGraphCenter(main.id)}
        >
          <LocateFixed aria-hidden />
        </IconButton>
      )}
    </div>
  )
}
