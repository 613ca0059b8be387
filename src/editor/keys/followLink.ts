import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { openLink } from "#core/navigation/links/externalLinks.ts"
import { handleObjectLinkClick } from "#core/navigation/links/linkClicks.tsx"
import { awaitedNoteOf, loadRefBlocks } from "#data/store/refBlocks.ts"
import type { LinkTarget } from "#model/content/inlineContent.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"
import { translate } from "#model/i18n/translate.ts"
import { objectIdOfBlock } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { linkTargetAt } from "../content/linkRuns.ts"
import { contentBetween, textEnd } from "../surface/editorText.ts"

/** Opens what a link leads to as a click on the element would; `right` with Shift held. */
export const followLinkTarget = async (
  target: LinkTarget | null,
  source: Element | null,
  right: boolean,
): Promise<void> => {
  const keys = { shiftKey: right, metaKey: false, ctrlKey: false, button: 0 }
  if (!target) {
    showToast(translate("followLink.none"))
    return
  }
  if (target.type === "url") return openLink(target.href, source, keys)
  const openObject = (objectId: string, blockId?: string) =>
    handleObjectLinkClick(objectId, blockId, {
      ...keys,
      target: source,
      preventDefault: () => {},
      stopPropagation: () => {},
    })
  if (target.type === "object") return openObject(target.id)
  const { id } = target
  const holder = () => objectIdOfBlock(outlineStore.getState(), id)
  const known = holder()
  if (known) return openObject(known, id)
  try {
    await loadRefBlocks([id])
  } catch (error) {
    return toastFailure(error)
  }
  // A note that is still on its way here says so itself.
  const found = holder() ?? awaitedNoteOf(id)
  if (found) openObject(found, id)
  else showToast(translate("refs.referencedBlockDeleted"))
}

export const followLinkAtCaret = (view: EditorView, state: EditorState, right: boolean): void => {
  const content = contentBetween(state, 1, textEnd(state.doc))
  void followLinkTarget(linkTargetAt(content, state.selection.from - 1), view.dom, right)
}
