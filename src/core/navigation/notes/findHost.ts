/** Where the find bar of each side searches, and which text it begins with. */
import { treeKey } from "#model/blocks/block.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { getRouter } from "../routes/router.ts"
import { objectIdOfPath } from "../routes/routes.ts"
import { activePanelTab, panelPaneKey, panelStore } from "../tabs/panel.ts"
import type { Side } from "../tabs/tabList.ts"
import { dailyNoteDay, routeDay } from "./journalDays.ts"

export interface FindHost {
  readonly side: Side
  /** The key of the pane that is searched. */
  readonly host: string
  readonly objectId: string
}

const hostIn = (side: Side, host: string, objectId: string): FindHost | null => {
  const { objects, panes, trees } = outlineStore.getState()
  const object = objects.get(objectId)
  const isShown = panes.get(host)?.objectId === objectId && trees.has(treeKey(objectId, "notes"))
  return object && isLive(object) && isShown ? { side, host, objectId } : null
}

const mainHost = (): FindHost | null => {
  const { objectId, objects } = outlineStore.getState()
  if (!objectId) return null
  const path = getRouter().state.location.pathname
  const day = routeDay(path, null, todayString())
  const isRouteShown = day
    ? dailyNoteDay(objects.get(objectId)) === day
    : objectIdOfPath(path) === objectId
  return isRouteShown ? hostIn("main", "main", objectId) : null
}

/** Null while the side shows no note, or while its note is still loading. */
export const getFindHost = (side: Side): FindHost | null => {
  if (side === "main") return mainHost()
  const panel = panelStore.getState()
  const tab = panel.open ? activePanelTab(panel) : undefined
  return tab ? hostIn("panel", panelPaneKey(tab.id), tab.objectId) : null
}

const longestQuery = 100

/** The text selected in the side's outline if it has only a few words, else an empty text. */
export const selectedTextForFind = (side: Side): string => {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !selection.rangeCount) return ""
  const node = selection.anchorNode
  const element = node instanceof Element ? node : node?.parentElement
  const area = attributeSelector(side === "panel" ? "rightPanel" : "scroll")
  const isOfSide = element?.closest(`${area} ${attributeSelector("outline")}`)
  if (!isOfSide || element?.closest("[data-note-find-bar]")) return ""
  const text = selection.toString()
  return text.length <= longestQuery && !/[\r\n]/.test(text) ? text : ""
}
