/**
 * Some blocks are driven by layers above the outline. Start-up fills these tables once, before
 * anything is drawn; while they are empty, blocks are plain text.
 */
import type { ComponentType } from "react"
import type { Block, BlockProps } from "#model/blocks/block.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"

// What the keys do on selected blocks

interface EnterHandler {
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

interface BlockActions {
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

// How embedded notes of some classes are drawn

export interface EmbedRendererProps {
  readonly object: ObjectRecord
  readonly blockId: string
  /** As they are stored. */
  readonly viewId: unknown
  readonly rows: unknown
}

type EmbedRenderers = Readonly<Record<string, ComponentType<EmbedRendererProps>>>

let embedRenderers: EmbedRenderers = {}

/** By the id of the class. */
export const registerEmbedRenderers = (table: EmbedRenderers): void => {
  embedRenderers = table
}

export const embedRendererFor = (classId: string): ComponentType<EmbedRendererProps> | undefined =>
  Object.hasOwn(embedRenderers, classId) ? embedRenderers[classId] : undefined
