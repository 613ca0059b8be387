import { ChartNetwork, ListTree, type LucideIcon, NotebookText, Sparkles } from "lucide-react"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { type PanelView, panelStore, panelView } from "#core/navigation/tabs/panel.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { frameParts } from "../frameParts.tsx"

interface PanelViewInfo {
  readonly view: PanelView
  readonly label: MessageKey
  readonly icon: LucideIcon
  readonly shortcut?: ShortcutId
}

/** In the order of their buttons. */
const panelViews: readonly PanelViewInfo[] = [
  { view: "notes", label: "rightPanel.notes", icon: NotebookText },
  { view: "tree", label: "rightPanel.structureTree", icon: ListTree, shortcut: "pageTree" },
  { view: "related", label: "rightPanel.related", icon: Sparkles, shortcut: "pageRelated" },
  { view: "graph", label: "rightPanel.graph", icon: ChartNetwork, shortcut: "pageGraph" },
]

export const panelViewInfo = (view: PanelView): PanelViewInfo =>
  panelViews.find(info => info.view === view)!

/** The views that there are, as far as the user wants them. */
export const usePanelViews = (): readonly PanelViewInfo[] => {
  const relatedOn = useRelatedNotesOn()
  return panelViews.filter(
    ({ view }) =>
      view === "notes" || (view in frameParts.panelTools && (view !== "related" || relatedOn)),
  )
}

/** A panel that was left on a view that isn't there shows the notes. */
export const usePanelView = (): PanelView => {
  const views = usePanelViews()
  const relatedOn = useRelatedNotesOn()
  const view = useStateStore(panelStore, ({ active, tabs }) => panelView(active, tabs, relatedOn))
  return views.some(info => info.view === view) ? view : "notes"
}
