/** The table of block kinds, as the outline asks it. */
import type { Block, ObjectPart } from "#model/blocks/block.ts"
import * as allKinds from "./allKinds.ts"
import { type DrawPart, plainLayout, type RowKind, type RowLayout } from "./rowKind.ts"

const listed: ReadonlyMap<string, RowKind> = new Map(Object.entries(allKinds))

let kinds = listed

const unlisted: RowKind = {}

/** Of plain text when the block has no kind. */
export const rowKind = (kind: string | undefined): RowKind => kinds.get(kind ?? "text") ?? unlisted

export const rowLayout = (kind: string | undefined, part: ObjectPart): RowLayout => {
  const { layout = plainLayout, partLayout = layout } = rowKind(kind)
  return part === "notes" ? layout : partLayout
}

/** A kind that is drawn by a layer above the outline. */
interface KindWidget extends Omit<RowKind, "body"> {
  /** In place of the text box, for the blocks that it owns. */
  readonly widget?: { readonly owns: (block: Block) => boolean; readonly body: DrawPart }
}

type WidgetTable = Readonly<Partial<Record<"task" | "guideStep" | "query", KindWidget>>>

/** Called by start-up, before anything is drawn; until then these blocks show their text. */
export const registerKindWidgets = (table: WidgetTable): void => {
  const added = Object.entries(table).map(([name, { widget, ...kind }]) => {
    const body: DrawPart = row => (widget?.owns(row.block) ? widget.body(row) : null)
    return [name, { ...listed.get(name), ...kind, body }] as const
  })
  kinds = new Map([...kinds, ...added])
}
