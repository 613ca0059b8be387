/*
 * Holds the fixed list of views that the right panel offers, with the label, icon and shortcut of
 * each. One function looks up a single entry, and two hooks narrow the choice by whether related
 * notes are turned on.
 */
import { ChartNetwork, ListTree, type LucideIcon, NotebookText, Sparkles } from "lucide-react"
import type { ShortcutId } from "#core/navigation/keys/shortcutTable.ts"
import { useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { type PanelView, panelStore, panelView } from "#core/navigation/tabs/panel.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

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

/**
 * The assertion hides a miss from the compiler, so a new view needs its entry in the list above.
 */
export const panelViewInfo = (view: PanelView): PanelViewInfo =>
  panelViews.find(info => info.view === view)!

/** The views that the user wants. */
export const usePanelViews = (): readonly PanelViewInfo[] => {
  const relatedOn = useRelatedNotesOn()
  return panelViews.filter(({ view }) => view !== "related" || relatedOn)
}

export const usePanelView = (): PanelView => {
  const relatedOn = useRelatedNotesOn()
  // The stored view isn't used as it stands: it is worked out from the open tabs and the related
  // notes setting too.
  return useStateStore(panelStore, ({ active, tabs }) => panelView(active, tabs, relatedOn))
}
