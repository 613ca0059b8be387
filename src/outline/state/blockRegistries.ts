/**
 * Some kinds of blocks are drawn and driven by layers above the outline. Start-up fills these tables
 * once, before anything is drawn; while they are empty, blocks are drawn as plain text.
 */
import type { ComponentType, MouseEvent, ReactNode } from "react"
import type { Block, BlockProps } from "#model/blocks/block.ts"

// How blocks are drawn

export interface KindWidgetContext {
  readonly id: string
  readonly block: Block
  /** The row holds the caret. */
  readonly editing: boolean
  /** Gives the marker the size of a bullet of this kind. */
  readonly markerClass: string
  readonly openMenu: (event: MouseEvent) => void
}

type DrawWidget = (context: KindWidgetContext) => ReactNode

export interface KindWidget {
  /** In place of the bullet. */
  readonly marker?: DrawWidget
  /** In place of everything beside the marker, for the blocks that it owns. They hold no caret. */
  readonly widget?: { readonly owns: (block: Block) => boolean; readonly body: DrawWidget }
  /** Under the row, above the children. */
  readonly below?: DrawWidget
  /** In the text box, before the text or the caption. */
  readonly inside?: DrawWidget
}

const widgetKinds = ["task", "guideStep", "query", "diagram"] as const

type WidgetTable = Readonly<Partial<Record<(typeof widgetKinds)[number], KindWidget>>>

let kindWidgets: ReadonlyMap<string | undefined, KindWidget> = new Map()

export const registerKindWidgets = (table: WidgetTable): void => {
  kindWidgets = new Map(widgetKinds.flatMap(kind => (table[kind] ? [[kind, table[kind]]] : [])))
}

export const kindWidgetFor = (kind: string | undefined): KindWidget | undefined =>
  kindWidgets.get(kind)

/** The widget that draws the block whole. */
export const ownerOf = (block: Block): KindWidget["widget"] => {
  const widget = kindWidgetFor(block.kind)?.widget
  return widget?.owns(block) ? widget : undefined
}

// What the keys do on selected blocks

export interface EnterHandler {
  readonly acceptsEnter: (block: Block) => boolean
  readonly enter: (blockId: string) => void
  /** Answers whether there was anything to toggle. */
  readonly toggle: (objectId: string, blocks: readonly Block[]) => boolean
}

let enterHandlers: { readonly task?: EnterHandler } = {}

export const registerEnterHandlers = (table: typeof enterHandlers): void => {
  enterHandlers = table
}

export const enterHandlerFor = (block: Block): EnterHandler | undefined => {
  const handler = block.kind === "task" ? enterHandlers.task : undefined
  return handler?.acceptsEnter(block) ? handler : undefined
}

/** Toggles the tasks that blocks link to, as their checkboxes would. */
export const toggleTaskLinks = (objectId: string, blocks: readonly Block[]): void => {
  enterHandlers.task?.toggle(objectId, blocks)
}

// What the block menu offers

export interface BlockActions {
  readonly convertToObject: (objectId: string, blockId: string, pane: string) => void
  readonly convertToTask: (objectId: string, ids: readonly string[], pane: string) => void
  readonly saveBlockTemplate: (pane: string, ids: readonly string[]) => void
  readonly DiagramItems: ComponentType<{
    readonly props: BlockProps | undefined
    readonly names: {
      readonly caption: string
      readonly noteTitle: string
      readonly fallback: string
    }
    readonly onEdit: () => void
  }>
}

export let blockActions: BlockActions | null = null

export const registerBlockActions = (actions: BlockActions): void => {
  blockActions = actions
}
