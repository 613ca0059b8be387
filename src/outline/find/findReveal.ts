/** Brings the current match into view, even if it is in a closed part, a tab or a folded block. */

import { flushSync } from "react-dom"
import type { FindHost } from "#core/navigation/notes/findHost.ts"
import { treeKey } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import type { FindMatch } from "#model/find/findMatches.ts"
import { type EditingState, tabPaneKey } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { wrapIndex } from "#shared/lib/keyLayers.ts"
import { drawRow } from "../pane/drawnRows.ts"
import { setActiveTab } from "../state/activeTabs.ts"
import { openPartDrawer } from "../state/partDrawers.ts"
import { currentIndex, findInNote, paneOfPart, targetOfPart, zoomOf } from "./findInNote.ts"
import { drawFindMarks, scrollToMatch } from "./findMarks.ts"
import { findStore } from "./findState.ts"

const treeOf = (objectId: string, { part }: FindMatch) =>
  outlineStore.getState().trees.get(treeKey(objectId, part))

/** Opens everything that hides the block. Returns the pane that shows it then. */
const revealMatch = (host: FindHost, match: FindMatch): string => {
  const { part, blockId } = match
  const { objectId } = host
  const zoom = zoomOf(host)
  if (!zoom && part !== "notes") openPartDrawer(host.host, objectId, part)
  const blocks = treeOf(objectId, match)?.blocks
  const folded: string[] = []
  /** Collected from the innermost tab outwards. */
  const tabs: string[] = []
  let id = blockId === zoom?.scope ? null : blocks?.get(blockId)?.parentId
  while (id) {
    const block = blocks?.get(id)
    const { parentId } = block ?? {}
    if (block?.kind === "tab" && parentId) {
      if (id !== zoom?.scope) tabs.push(parentId)
      setActiveTab(parentId, id)
    } else if (block?.collapsed && !kindHolds(block.kind, "blocks")) folded.push(id)
    id = id === zoom?.scope ? null : parentId
  }
  if (folded.length) {
    dispatch(
      { type: "fold", ids: folded, mode: "targets", collapsed: false },
      undefined,
      targetOfPart(host, part),
      { history: false },
    )
  }
  const isCode = kindHolds(blocks?.get(blockId)?.kind, "code")
  findStore.setState({ activeCodeBlockId: isCode ? blockId : null })
  return tabs.reduceRight(tabPaneKey, paneOfPart(host, part))
}

let frame = 0

export const stopRevealing = (): void => cancelAnimationFrame(frame)

/** After this many frames everything that was opened has been drawn. */
const mostFrames = 10

export const revealCurrentMatch = (host: FindHost): void => {
  stopRevealing()
  const matches = findInNote(host)
  const match = matches[currentIndex(matches)]
  if (!match) {
    findStore.setState({ activeCodeBlockId: null })
    return
  }
  const pane = revealMatch(host, match)
  const look = (remainingFrames: number): void => {
    flushSync(() => drawRow(pane, match.blockId))
    const now = findInNote(host)
    const drawn = drawFindMarks(host, now, currentIndex(now))
    const isDone = (drawn.isReady || !remainingFrames) && scrollToMatch(host.side, drawn)
    if (!isDone && remainingFrames) frame = requestAnimationFrame(() => look(remainingFrames - 1))
  }
  frame = requestAnimationFrame(() => look(mostFrames))
}

/** Goes to the next or previous match, and from the last to the first. */
export const stepToMatch = (host: FindHost, step: 1 | -1): void => {
  const matches = findInNote(host)
  if (!matches.length) return
  const activeIndex = wrapIndex(currentIndex(matches), step, matches.length)
  findStore.setState({ activeIndex, isAtMatch: true })
  revealCurrentMatch(host)
}

/** The place behind the current match, which is in sight. */
export const placeOfMatch = (host: FindHost): EditingState | null => {
  const matches = findInNote(host)
  const match = matches[currentIndex(matches)]
  if (!match) return null
  const { blockId: id, cell, to } = match
  return { id, pane: revealMatch(host, match), caret: to, ...(cell && { cell }) }
}
