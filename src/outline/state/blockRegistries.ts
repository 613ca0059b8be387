/**
 * Functions and components for certain blocks that belong to layers above the outline. Start-up
 * registers them before anything is drawn; without them these blocks are plain text.
 */
import type { ComponentType } from "react"
import type { Block, BlockProps } from "#model/blocks/block.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"

// Keys on selected blocks

interface EnterHandler {
  readonly acceptsEnter: (block: Block) => boolean
  readonly enter: (blockId: string) => void
  /** Returns whether any of the blocks could be toggled. */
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

/** Ticks or unticks the tasks that the blocks link to, like their checkboxes. */
export const toggleTaskLinks = (objectId: string, blocks: readonly Block[]): void => {
  enterHandlers.task?.toggle(objectId, blocks)
}

// Entries of the block menu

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

// Views of embedded notes

export interface EmbedRendererProps {
  readonly object: ObjectRecord
  readonly blockId: string
  /** As stored in the block, and therefore unchecked. */
  readonly viewId: unknown
  readonly rows: unknown
}

type EmbedRenderers = Readonly<Record<string, ComponentType<EmbedRendererProps>>>

let embedRenderers: EmbedRenderers = {}

/** The table has the view of each class by the class's id. */
export const registerEmbedRenderers = (table: EmbedRenderers): void => {
  embedRenderers = table
}

export const embedRendererFor = (classId: string): ComponentType<EmbedRendererProps> | undefined =>
  Object.hasOwn(embedRenderers, classId) ? embedRenderers[classId] : undefined
