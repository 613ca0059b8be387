/** The choice of how to show an address that was just pasted into an empty block. */
import type { EditorView } from "prosemirror-view"
import { fetchLinkMetadata, linkToZevrinEmbed } from "#data/assets/linkServices.ts"
import { selectUnlessWriting, targetAfterWait } from "#data/assets/selectUnlessWriting.ts"
import { type LinkDisplay, linkDisplayOptions } from "#model/links/linkBlocks.ts"
import { currentPane } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { arrowDirection, wrapIndex } from "#shared/lib/keyLayers.ts"
import type { MenuKey } from "../keys/keyHooks.ts"

export interface LinkPasteMenu {
  readonly open: boolean
  /** The block with the address. */
  readonly id: string | null
  /**
   * The address without spaces around it.
   */
  readonly src: string
  readonly options: readonly LinkDisplay[]
  /**
   * The position of the highlighted entry in `options`.
   */
  readonly index: number
  /** The left and the bottom of the caret. */
  readonly x: number
  readonly y: number
}

export const linkPasteMenuState = createStateStore<LinkPasteMenu>({
  open: false,
  id: null,
  src: "",
  options: [],
  index: 0,
  x: 0,
  y: 0,
})

const { getState, setState } = linkPasteMenuState

export const closeLinkMenu = (): void => setState({ open: false })

export const openLinkMenu = (view: EditorView, id: string, address: string): void => {
  const src = address.trim()
  const options = linkDisplayOptions(src)
  // With fewer than two ways to show the address there is nothing to choose.
  if (options.length < 2) return
  const { left: x, bottom: y } = view.coordsAtPos(view.state.selection.from)
  setState({ open: true, id, src, options, index: 0, x, y })
}

type LinkMenuStep =
  | { readonly type: "move"; readonly index: number }
  | { readonly type: "choose"; readonly option: LinkDisplay }
  | { readonly type: "close" }
  /** The key is for the text. */
  | { readonly type: "pass" }

/**
 * Only works out what a key means and changes no state; `linkPasteMenuKey` carries out the step.
 */
const linkMenuKey = ({ open, options, index }: LinkPasteMenu, key: string): LinkMenuStep => {
  if (!open) return { type: "pass" }
  const direction = arrowDirection(key)
  if (direction) return { type: "move", index: wrapIndex(index, direction, options.length) }
  // An index without an option falls back to "link", which leaves the block as it is.
  if (key === "Enter") return { type: "choose", option: options[index] ?? "link" }
  return { type: key === "Escape" ? "close" : "pass" }
}

/** What other sites say of the address may take seconds. Whoever writes elsewhere by then goes on. */
export const chooseLinkDisplay = async (option: LinkDisplay): Promise<void> => {
  // Taken before the wait, during which the store may come to hold another address.
  const { id, src } = getState()
  closeLinkMenu()
  if (option === "link" || !id) return
  // Also read before the wait, so that it is the pane of the choice and not one opened since.
  const pane = currentPane(outlineStore.getState())
  if (option === "zevrin") {
    await linkToZevrinEmbed(id, src, pane)
    return
  }
  const meta = await fetchLinkMetadata(src)
  // Without metadata the display still changes; `meta` then just stays empty.
  const op = { type: "linkDisplay", id, as: option, meta: meta && { ...meta } } as const
  dispatch(op, selectUnlessWriting(id), targetAfterWait(id, pane))
}

/**
 * Returns the action for a key that the menu takes, or null to leave the key to others.
 */
export const linkPasteMenuKey: MenuKey = (_view, { key }) => {
  const menu = getState()
  if (!menu.open) return null
  const step = linkMenuKey(menu, key)
  switch (step.type) {
    case "move":
      return () => setState({ index: step.index })
    case "choose":
      return () => void chooseLinkDisplay(step.option)
    case "close":
      return closeLinkMenu
    case "pass":
      // Closes at once rather than in a returned action, because null must go back for the key to
      // reach the text.
      closeLinkMenu()
      return null
  }
}
