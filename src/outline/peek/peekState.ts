/** The open previews. Each was opened by a link in the one before it. */
import { emitEvent } from "#model/events/eventsBus.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { readAttribute } from "#shared/lib/domAttributes.ts"
import { type PopupPosition, placeMenuAtAnchor } from "#shared/lib/placePopup.ts"

interface PeekTarget {
  readonly kind: "object" | "block"
  readonly id: string
}

export interface PeekEntry extends PeekTarget {
  /** The position in the window. */
  readonly style: PopupPosition
  /** The link that has opened it. */
  readonly source: Element
}

/** The first preview comes first, so the index is the depth. */
export const peekStore = createStateStore<{ readonly stack: readonly PeekEntry[] }>({ stack: [] })

export const mostPeeks = 3
export const peekSize = { width: 440, maxHeight: 420 } as const

export const peekPaneKey = (depth: number, id: string): string => `peek:${depth}:${id}`

/**
 * The depth of the preview in which the pane is, or -1. Tabs and embedded notes in a preview have
 * panes of their own.
 */
export const peekDepthOf = (pane: string | undefined): number =>
  Number(/(?:^|:)peek:(\d+):/.exec(pane ?? "")?.[1] ?? -1)

const editedDepth = (): number => peekDepthOf(outlineStore.getState().editing?.pane)

/**
 * Closes all previews from this depth on, except for one in which the user is writing, and those
 * that led to it.
 */
export const closePeeksFrom = (depth: number): void => {
  const { stack } = peekStore.getState()
  const kept = Math.max(depth, editedDepth() + 1)
  if (kept < stack.length) peekStore.setState({ stack: stack.slice(0, kept) })
}

export const closeAllPeeks = (): void => {
  if (peekStore.getState().stack.length) peekStore.setState({ stack: [] })
}

/** Null if the linked note doesn't exist. */
const peekTargetOf = (link: Element): PeekTarget | null => {
  const objectId = readAttribute(link, "wikiLink")
  if (objectId) {
    const object = outlineStore.getState().objects.get(objectId)
    return object && isLive(object) ? { kind: "object", id: objectId } : null
  }
  const blockId = readAttribute(link, "blockRef")
  return blockId ? { kind: "block", id: blockId } : null
}

export const openPeek = (link: Element, depth: number): void => {
  const target = link.isConnected ? peekTargetOf(link) : null
  if (!target) return
  closePeeksFrom(depth)
  const { stack } = peekStore.getState()
  // `closePeeksFrom` has kept a preview in which the user is writing.
  if (stack.length > depth) return
  const viewport = { width: innerWidth, height: innerHeight }
  const style = placeMenuAtAnchor(link.getBoundingClientRect(), viewport, peekSize)
  peekStore.setState({ stack: [...stack, { ...target, style, source: link }] })
  emitEvent("peek.opened", { targetId: target.id })
}
