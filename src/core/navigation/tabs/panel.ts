/** The right panel: tabs with notes, and views of the note in the main area. */
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { isPartName, type ObjectPart } from "#model/blocks/block.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { livingNote } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { announce } from "#shared/lib/announce.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { isPhoneShell, isPhoneWeb } from "#shared/lib/platform.ts"
import { requestPanelVisit } from "../notes/recentVisits.ts"
import { relatedNotesOn } from "../notes/relatedNotes.ts"
import { navigateToObject } from "../routes/router.ts"
import {
  defaultSplitTotal,
  evenOrDefaultRatio,
  evenRatio,
  measurePanelSplit,
  storedPanelRatio,
} from "./panelWidth.ts"
import {
  closeTabInList,
  mapTabs,
  mergeSameTabs,
  openInTabs,
  readyToClose,
  storeTabs,
  type TabListState,
  type TabMode,
  type TabRecord,
  togglePinInList,
} from "./tabList.ts"

export interface PanelTabRecord extends TabRecord {
  /** The object is also the key of the tab: no two tabs show the same one. */
  readonly objectId: string
  /** The block that the tab is zoomed into. */
  readonly scope: string | null
  /** Absent for the notes, the main part. */
  readonly part?: ObjectPart
  /** A block that is scrolled into view once. */
  readonly blockId?: string
}

const panelTools = ["tree", "related", "graph"] as const

export type PanelTool = (typeof panelTools)[number]
export type PanelView = "notes" | PanelTool

export const panelViewLabels: Readonly<Record<PanelView, MessageKey>> = {
  notes: "rightPanel.notes",
  tree: "rightPanel.structureTree",
  related: "rightPanel.related",
  graph: "rightPanel.graph",
}

const isPanelTool = (name: unknown): name is PanelTool => panelTools.includes(name as PanelTool)

export interface PanelState extends TabListState<PanelTabRecord> {
  readonly open: boolean
  /** The id of a tab, or the name of a view. */
  readonly active: string
  /** The tab that was active last. */
  readonly lastNote?: string
  /** The panel's share of the width. */
  readonly ratio: number
}

const parsePanelTab = (stored: unknown): PanelTabRecord | null => {
  if (!isRecord(stored)) return null
  const { id, objectId, scope, part } = stored
  if (typeof id !== "string" || typeof objectId !== "string") return null
  return {
    id,
    objectId,
    key: objectId,
    pinned: stored.pinned === true,
    scope: typeof scope === "string" ? scope : null,
    ...(isPartName(part) && part !== "notes" && { part }),
  }
}

/**
 * Reads the stored state. Versions before 22 December 2026 stored the width in pixels, which
 * `totalWidth` turns into a share.
 */
export const parsePanelState = (stored: unknown, totalWidth: number): PanelState => {
  const state = isRecord(stored) ? stored : {}
  const found = new Map<string, PanelTabRecord>()
  for (const entry of Array.isArray(state.tabs) ? state.tabs : []) {
    const tab = parsePanelTab(entry)
    if (tab && !found.has(tab.id)) found.set(tab.id, tab)
  }
  const { tabs, active } = mergeSameTabs({
    tabs: [...found.values()],
    active: String(state.active),
  })
  const isTab = (id: unknown): id is string => tabs.some(tab => tab.id === id)
  const { lastNote } = state
  const keepsActive =
    isTab(active) || isPanelTool(active) || (active === "notes" && tabs.length > 0)
  return {
    open: state.open === true,
    tabs,
    active: keepsActive ? active : "tree",
    ...(isTab(lastNote) && { lastNote }),
    ratio: storedPanelRatio(state, totalWidth),
  }
}

const panelPref = devicePref(
  "plenk-os:panel",
  jsonCodec(stored => parsePanelState(stored, defaultSplitTotal())),
)

const restoredPanel = (): PanelState => {
  const state = panelPref.read()
  // On a phone the panel covers the whole screen, so it starts closed.
  return isPhoneWeb() ? { ...state, open: false } : state
}

export const panelStore = createStateStore<PanelState>(restoredPanel())

const { getState, setState, subscribe } = panelStore

storeTabs<PanelTabRecord, PanelState>(panelStore, panelPref, ({ objectId }) =>
  outlineStore.getState().objects.has(objectId),
)

// What is showing

type PanelTabs = Pick<PanelState, "tabs" | "active" | "lastNote">

const hasTab = ({ tabs }: Pick<PanelState, "tabs">, tabId: string | undefined): tabId is string =>
  tabs.some(({ id }) => id === tabId)

export const panelPaneKey = (tabId: string): string => `panel:${tabId}`

export const panelTabPositionKey = ({ id, objectId, scope }: PanelTabRecord): string =>
  `panel:${id}:${objectId}${scope ? `:${scope}` : ""}`

/** Mobile shells show only one note at a time. */
export const panelAllowed = (): boolean => !isPhoneShell()

export const panelView = (
  active: string,
  tabs: readonly PanelTabRecord[],
  relatedOn: boolean,
): PanelView => {
  if (active === "notes" || hasTab({ tabs }, active)) return "notes"
  return isPanelTool(active) && (active !== "related" || relatedOn) ? active : "tree"
}

/** The tab that opens when the user turns from a view to the notes. */
const lastNoteTab = (state: PanelTabs): string =>
  hasTab(state, state.lastNote) ? state.lastNote : (state.tabs[0]?.id ?? "notes")

/** What a closed panel shows when it opens. */
const openingActive = ({ active, tabs }: PanelTabs): string =>
  active === "notes" && !tabs.length ? "tree" : active

/** The active tab. Undefined while a view is shown. */
export const activePanelTab = ({ tabs, active }: PanelTabs): PanelTabRecord | undefined =>
  tabs.find(({ id }) => id === active)

const requestShownVisit = (): void => {
  const state = getState()
  const tab = state.open && activePanelTab(state)
  if (tab) requestPanelVisit(tab.objectId)
}

// Opening and switching

export const togglePanel = (): void => {
  setState(state => (state.open ? { open: false } : { open: true, active: openingActive(state) }))
  requestShownVisit()
}

export const openPanelTool = (tool: PanelTool): void => setState({ open: true, active: tool })

/** For the buttons of the views. A press on the button of the view that is shown closes the panel. */
export const selectPanelView = (view: PanelView, showing: PanelView): void => {
  if (view === showing) togglePanel()
  else if (view !== "notes") openPanelTool(view)
  else {
    setState(state => ({ open: true, active: lastNoteTab(state) }))
    requestShownVisit()
  }
}

export const activatePanelTab = (tabId: string): void => {
  setState({ active: tabId })
  requestShownVisit()
}

export const openInPanel = (
  objectId: string,
  blockId?: string | null,
  mode: TabMode = "new",
  focus = true,
): void => {
  if (!panelAllowed()) {
    if (focus) navigateToObject(objectId, blockId)
    return
  }
  setState(state => {
    const open = state.tabs.find(tab => tab.objectId === objectId)
    const tab: PanelTabRecord = {
      id: crypto.randomUUID(),
      objectId,
      key: objectId,
      pinned: false,
      scope: blockId ? null : (open?.scope ?? null),
      ...(!blockId && open?.part && { part: open.part }),
      ...(blockId && { blockId }),
    }
    const replaced = activePanelTab(state)?.id ?? lastNoteTab(state)
    const { tabs, active } = openInTabs({ tabs: state.tabs, active: replaced }, tab, mode, focus)
    return { open: true, tabs, active: focus ? active : state.active }
  })
  if (focus) requestPanelVisit(objectId)
}

/** Changes the record of a tab, as when its note is zoomed or its block was shown. */
export const updatePanelTab = (tabId: string, change: Partial<PanelTabRecord>): void =>
  setState(({ tabs }) => ({
    tabs: tabs.map(tab => (tab.id === tabId ? { ...tab, ...change } : tab)),
  }))

/** The tab's block has moved to another note. That may already have a tab. */
export const movePanelTab = (tabId: string, objectId: string): void =>
  setState(state => {
    const moved = state.tabs.find(({ id }) => id === tabId)
    if (!moved) return state
    const { blockId, scope, part } = moved
    return mapTabs(state, tab =>
      tab.id === tabId || tab.key === objectId
        ? { ...tab, objectId, key: objectId, blockId, scope, part }
        : tab,
    )
  })

export const togglePinPanelTab = (tabId: string): void =>
  setState(state => togglePinInList(state, tabId))

// Closing

/** Closes a tab. With `force` it closes at once and even if it is pinned, without saving first. */
export const closePanelTab = async (tabId: string, force = false): Promise<void> => {
  const find = () => getState().tabs.find(({ id }) => id === tabId)
  if (!force && !(await readyToClose(find))) return
  const { active } = getState()
  setState(state => closeTabInList(state, tabId, "notes", force))
  if (active === tabId) requestShownVisit()
}

export const closeOtherPanelTabs = async (): Promise<void> => {
  await flushSaves()
  const { tabs, active } = getState()
  for (const { id, pinned } of tabs) if (id !== active && !pinned) await closePanelTab(id)
}

/**
 * Closes tabs whose notes are gone. Called after every change of tabs or objects. While the database
 * can't be read, missing notes prove nothing.
 */
export const closeMissingPanelTabs = (): void => {
  const outline = outlineStore.getState()
  const { saveState, objects } = outline
  if (saveState === "loading" || saveState === "memory" || objects.size === 0) return
  setState(state =>
    mapTabs(state, tab => {
      const objectId = livingNote(outline, { objectId: tab.objectId }) ?? tab.objectId
      return objectId === tab.objectId ? tab : { ...tab, objectId, key: objectId }
    }),
  )
  for (const { id, objectId } of getState().tabs) {
    if (!objects.has(objectId)) void closePanelTab(id, true)
  }
}

export const closePanelOnPhoneWeb = (): void => {
  if (isPhoneWeb()) setState({ open: false })
}

// Width

export const setPanelRatio = (ratio: number): void => setState({ ratio })

/** Changes the width. Opens the panel first if it is closed. */
const splitEvenly = (ratioFor: (ratio: number, total: number) => number): void => {
  const split = measurePanelSplit()
  setState(state => ({
    ...(!state.open && { open: true, active: openingActive(state) }),
    ratio: split ? ratioFor(state.ratio, split.total) : 0.5,
  }))
}

export const makeColumnsEven = (): void => splitEvenly((_, total) => evenRatio(total))

/** Makes both columns equal, or gives the panel its default width if they are equal. */
export const togglePanelEvenSplit = (): void => splitEvenly(evenOrDefaultRatio)

// Watching

/** What the panel shows; empty while it is closed. */
const shownName = (state: PanelState): string => {
  if (!state.open) return ""
  const note = outlineStore.getState().objects.get(activePanelTab(state)?.objectId ?? "")
  const view = panelView(state.active, state.tabs, relatedNotesOn())
  return note?.title ?? translate(panelViewLabels[view])
}

let isWatched = false

export const watchPanel = (): void => {
  if (isWatched) return
  isWatched = true
  subscribe((state, previous) => {
    const tab = activePanelTab(state)
    if (tab && tab.id !== state.lastNote) setState({ lastNote: tab.id })
    const shows = (view: PanelTool) =>
      state.open && state.active === view && !(previous.open && previous.active === view)
    if (shows("graph")) emitEvent("graph.opened", { scope: "panel" })
    if (shows("tree")) emitEvent("tree.opened", {})
    const name = shownName(state)
    if (name && name !== shownName(previous)) {
      announce(labelled(translate("rightPanel.rightPanel"), name))
    }
  })
}
