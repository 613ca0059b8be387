/*
 * Writes a wiki link into a host note, at the caret if the editor is focused in that note, and
 * otherwise by importing a block once the body is loaded.
 */
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { insertWikiLinkAtCaret } from "#editor/menus/linkInsertion.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { basePaneKey } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"

const insertAtCaret = (hostId: string, targetId: string): boolean => {
  const { editing, panes } = outlineStore.getState()
  const pane = editing?.pane ?? "main"
  const isHost = basePaneKey(pane) === "main" && panes.get(pane)?.objectId === hostId
  // `Boolean` turns a null or undefined from the chain into false.
  return Boolean(
    editing &&
      isHost &&
      activeEditor?.view.hasFocus() &&
      insertWikiLinkAtCaret(activeEditor.view, targetId),
  )
}

/** At the caret of the note, else as its last line. True when it stands there. */
export const insertRelatedLink = async (hostId: string, targetId: string): Promise<boolean> => {
  if (insertAtCaret(hostId, targetId)) return true
  await loadBody(hostId)
  const blocks = [{ content: [{ type: "wikiLink" as const, attrs: { id: targetId } }] }]
  // Only this path emits the event here; an insertion at the caret has returned before.
  const { changed } = dispatch({ type: "importBlocks", blocks }, undefined, { objectId: hostId })
  if (changed) emitEvent("link.created", { objectId: hostId, targetId, createdTarget: false })
  return changed
}
