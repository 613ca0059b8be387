import { flushSync } from "react-dom"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { followLinkTarget, plainClick } from "#core/navigation/links/textLinks.ts"
import { linkTargetAt } from "#exchange/markdown/linkRuns.ts"
import { nearestVisibleAncestor, visibleBlockIds } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { isSiblingRun } from "#model/ops/outlineMoves.ts"
import { notePane, type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  outlineStore,
  setSelection,
} from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { inDesktopShell } from "#shared/lib/platform.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { scrollToRow } from "../selection/rowElements.ts"
import type { CommandTarget, OutlineCommand } from "../state/outlineCommandsPort.ts"
import { zoomWhileWriting } from "./leaveZoom.ts"

interface CommandPlace extends ResolvedPane {
  readonly target?: CommandTarget
  /** The block with the caret, or the selected blocks in visible order. */
  readonly ids: readonly string[]
  /** The block with the caret, or the end of the selection that the keys move. */
  readonly focus: string | null
}

const selectionIn = (pane: string) => {
  const { selection } = outlineStore.getState()
  return selection?.pane === pane ? selection : null
}

const fold =
  (collapsed: boolean | "toggle", all = false) =>
  ({ pane, ids }: CommandPlace): void => {
    const selection = selectionIn(pane)
    const mode = all ? "all" : ids.length ? "targets" : "level"
    dispatch({ type: "fold", ids, mode, collapsed }, undefined, pane)
    const place = resolvePane(outlineStore.getState(), pane)
    if (!selection || !place) return
    // If an end of the selection is now hidden, its nearest visible parent takes its place.
    const anchor = nearestVisibleAncestor(place.tree, selection.anchor, place.scope)
    const head = nearestVisibleAncestor(place.tree, selection.head, place.scope)
    setSelection(anchor && head ? { ...selection, anchor, head } : null, pane)
  }

const move =
  (type: "moveUp" | "moveDown") =>
  ({ pane, tree, scope, ids, target }: CommandPlace): void => {
    if (!ids.length || (scope && ids.includes(scope))) return
    if (!target && !isSiblingRun(tree, ids)) {
      showToast(translate("blockSelection.mixedLevels"))
      return
    }
    dispatchAndFocus({ type, ids }, target && { ...target, pane }, pane)
  }

const toggleFold = fold("toggle")

/** The effect of each command on the rows of its pane. */
const changes: Readonly<
  Record<Exclude<OutlineCommand, "followLink" | "followLinkRight">, (place: CommandPlace) => void>
> = {
  collapse: fold(true),
  expand: fold(false),
  toggleFold: place => {
    if (place.ids.length) toggleFold(place)
  },
  foldAll: fold("toggle", true),
  selectAll: ({ pane, tree, scope }) => {
    const ids = visibleBlockIds(tree, scope)
    if (ids.length) setSelection({ anchor: ids[0]!, head: ids.at(-1)!, word: "inPlace" }, pane)
  },
  zoomIn: ({ pane, focus }) => {
    if (focus) zoomWhileWriting(pane, focus)
  },
  zoomOut: ({ pane, tree }) => {
    const scope = outlineStore.getState().panes.get(notePane(pane))?.scope
    if (scope) zoomWhileWriting(pane, tree.blocks.get(scope)?.parentId ?? null)
  },
  moveUp: move("moveUp"),
  moveDown: move("moveDown"),
}

const followLink = ({ pane, tree, target, focus }: CommandPlace, right: boolean): boolean => {
  // With a caret, the editor itself follows the link.
  if (target || !focus) return false
  const container = document.querySelector(attributeSelector("pane", pane))
  if (!container) return false
  const link = linkTargetAt(tree.blocks.get(focus)?.content ?? [], -1)
  void followLinkTarget(link, container, { ...plainClick, shiftKey: right })
  return true
}

/** Runs a command on the rows of a pane. False if there was nothing to run it on. */
export const runOutlineCommand = (
  command: OutlineCommand,
  pane: string,
  target?: CommandTarget,
): boolean => {
  const state = outlineStore.getState()
  const place = resolvePane(state, pane)
  if (!place || state.objects.get(place.objectId)?.deletedAt) return false
  // In the desktop application the same key zooms out and opens the settings.
  if (command === "zoomOut" && !place.scope && inDesktopShell()) {
    openSettingsDialog()
    return true
  }
  const selection = selectionIn(pane)
  const here: CommandPlace = {
    ...place,
    ...(target && { target }),
    ids: target ? [target.id] : selection ? state.selectedList : [],
    focus: target?.id ?? selection?.head ?? null,
  }
  if (command === "followLink" || command === "followLinkRight") {
    return followLink(here, command === "followLinkRight")
  }
  // Drawn at once, so that the next key finds the new rows.
  flushSync(() => changes[command](here))
  const row = selectionIn(pane)?.head ?? target?.id
  if (row) scrollToRow(pane, row)
  return true
}
