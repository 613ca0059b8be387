/** The block for which the menu is open, and what the entries need to know about it. */
import type { MouseEvent } from "react"
import type { Block } from "#model/blocks/block.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { paneOfElement } from "#shared/lib/domAttributes.ts"

export interface BlockMenuContext {
  /** The native shells for phones draw the menu themselves. */
  readonly surface: "web" | "native"
  readonly pane: string
  /** The pressed block, and all blocks that the menu changes. */
  readonly id: string
  readonly ids: readonly string[]
  readonly view: ResolvedPane
  readonly block: Block
  /** The blocks with the ids in `ids`. */
  readonly blocks: readonly Block[]
  /** The note; undefined if it doesn't exist or is in the trash. */
  readonly object: ObjectRecord | undefined
}

/** Null if the pane no longer shows the block. */
export const buildBlockMenuContext = (
  surface: BlockMenuContext["surface"],
  pane: string,
  id: string,
  ids: readonly string[] = [id],
): BlockMenuContext | null => {
  const state = outlineStore.getState()
  const view = resolvePane(state, pane)
  const block = view?.tree.blocks.get(id)
  if (!view || !block) return null
  const object = state.objects.get(view.objectId)
  return {
    surface,
    pane,
    id,
    ids,
    view,
    block,
    blocks: ids.flatMap(each => view.tree.blocks.get(each) ?? []),
    object: object && isLive(object) ? object : undefined,
  }
}

export interface BlockMenuAnchor {
  /** The pressed block; null while the menu is closed. */
  readonly id: string | null
  readonly pane: string
  /** The position of the pointer in the window. */
  readonly x: number
  readonly y: number
}

export const blockMenuStore = createStateStore<BlockMenuAnchor>({
  id: null,
  pane: "main",
  x: 0,
  y: 0,
})

export const openBlockMenu = (event: MouseEvent, id: string): void => {
  event.preventDefault()
  const { clientX: x, clientY: y } = event
  blockMenuStore.setState({ id, pane: paneOfElement(event.currentTarget) ?? "main", x, y })
}
