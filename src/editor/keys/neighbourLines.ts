/** The lines beside the edited one, for keys that lead out of it. */

import { kindHolds } from "#model/blocks/blockKinds.ts"
import {
  childrenOf,
  isInScope,
  lastVisibleDescendant,
  nextVisibleBlock,
  previousVisibleBlock,
  visibleBlockIds,
} from "#model/blocks/treeReading.ts"
import { crossPartNeighbour, skipDividers } from "#model/store/crossPartCaret.ts"
import { resolvePane, tabPaneKey, tabsOfPane } from "#model/store/outlineState.ts"
import { dispatch, historyGroup, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import type { KeyPress } from "./keyPress.ts"

/** A block, and the pane in which it shows. */
interface Line {
  readonly id: string
  readonly pane: string
}

/** A line itself, or the first or last line in the open tab if the block has tabs. */
const lineInside = ({ id, pane }: Line, up: boolean): Line => {
  const tab = resolvePane(outlineStore.getState(), tabPaneKey(pane, id))
  const first = tab?.scope && childrenOf(tab.tree, tab.scope)[0]
  if (!first) return { id, pane }
  const line = up ? lastVisibleDescendant(tab.tree, tab.scope!) : first
  return lineInside({ id: line, pane: tab.pane }, up)
}

/**
 * The next line in the pane. At the end of a tab it is the line beside the tabs, and at the end of a part
 * that of the next part.
 */
export const lineBeside = (
  { tree, scope, pane }: KeyPress["pane"],
  from: string,
  up: boolean,
): Line | null => {
  const next = up ? previousVisibleBlock(tree, from) : nextVisibleBlock(tree, from, scope)
  const id = skipDividers(tree, next, up)
  const tabs = tabsOfPane(pane)
  // A tab itself has only a name, above its lines.
  if (id && isInScope(tree, scope, id) && !(tabs && id === scope))
    return lineInside({ id, pane }, up)
  const state = outlineStore.getState()
  const around = tabs && resolvePane(state, tabs.pane)
  return around ? lineBeside(around, tabs.tabsId, up) : crossPartNeighbour(state, pane, up)
}

/** The first or last line of a part, also if it is in tabs. */
export const edgeLine = ({ tree, scope, pane }: KeyPress["pane"], isEnd: boolean): Line | null => {
  const tabs = tabsOfPane(pane)
  const around = tabs && resolvePane(outlineStore.getState(), tabs.pane)
  if (around) return edgeLine(around, isEnd)
  const edge = scope ?? childrenOf(tree, null).at(isEnd ? -1 : 0)
  if (!edge) return null
  const id = skipDividers(tree, isEnd ? lastVisibleDescendant(tree, edge, scope) : edge, isEnd)
  return id && isInScope(tree, scope, id) ? lineInside({ id, pane }, isEnd) : null
}

/**
 * Begins a line above the first block or below the last one, if that is no text: in code and captions Enter
 * begins no line there, and nobody would get past them. False if a text stands there.
 */
export const beginLineBeyond = ({ tree, scope, pane }: KeyPress["pane"], up: boolean): boolean => {
  const edge = visibleBlockIds(tree, scope).at(up ? 0 : -1)
  if (!edge || kindHolds(tree.blocks.get(edge)!.kind, "text")) {
    const tabs = tabsOfPane(pane)
    const around = tabs && resolvePane(outlineStore.getState(), tabs.pane)
    return around ? beginLineBeyond(around, up) : false
  }
  // A pane shows nothing above the block that it is zoomed into.
  if (up && edge === scope) return false
  historyGroup(() => {
    const op = { type: "insertAfter", afterId: edge, blocks: [{ content: [] }] } as const
    const id = dispatch(op, undefined, pane).select?.head
    if (!id) return
    if (up) {
      dispatch({ type: "moveBlocks", ids: [id], targetId: edge, place: "before" }, undefined, pane)
    }
    setEditing({ id, pane, caret: "start" })
  })
  return true
}
