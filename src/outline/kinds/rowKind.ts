/**
 * What a record in the table of `rowKinds.tsx` can say. To add a kind of block, name it in `BlockKind`
 * (`model/blocks/blockKinds.ts`): the compiler then names each table that asks for it.
 *
 * Media stand `inside` the text box, above their caption; kinds of text may draw a `TextBox` of their
 * own. An empty record shows the text.
 */
import type { MouseEvent, ReactNode } from "react"
import type { Block } from "#model/blocks/block.ts"
import type { CellPlace } from "#model/kinds/table.ts"

/** What the parts of a row are drawn from. The note and its tree are in the outline's context. */
export interface RowContext {
  readonly id: string
  readonly block: Block
  readonly pane: string
  /** The row holds the caret. */
  readonly editing: boolean
  /** The cell of a table that does. */
  readonly cell: CellPlace | undefined
  /** It is the end of the selection that the keys move, so its tools are in sight. */
  readonly active: boolean
  /** Tells its controls from those of the other rows, for who doesn't see where they stand. */
  readonly words: string
  /** Gives the marker the size of a bullet of this kind. */
  readonly markerClass: string
  readonly textClass: string
  readonly textRole: TextRole | undefined
  /** In pixels, by the `height` of the kind. */
  readonly height: number
  readonly openMenu: (event: MouseEvent) => void
}

export type TextRole =
  | { readonly role: "heading"; readonly "aria-level": number }
  | { readonly role: "blockquote" | "note" }

export type DrawPart = (row: RowContext) => ReactNode

export interface RowLayout {
  readonly row?: string
  /** Twice as high as the middle of the first line, so that what stands in it is level with that. */
  readonly marker: string
  readonly text?: string
  /** Of a row with one line, and of each further line: for rows that aren't drawn. */
  readonly height: number
  readonly line: number
}

export const plainLayout: RowLayout = { marker: "h-7", height: 28, line: 24 }

export interface RowKind {
  readonly layout?: RowLayout
  /** In the further parts of a note, where headings stand closer together. */
  readonly partLayout?: RowLayout
  /** What its text is, for screen readers. */
  readonly role?: TextRole
  /** In place of the bullet. */
  readonly marker?: DrawPart
  /** Paragraphs of a document have a grip for a bullet: these have a dot there, or never one. */
  readonly bullet?: "dot" | "grip"
  /** In the text box, before the text or the caption. */
  readonly inside?: DrawPart
  /** In place of the usual text box, unless it answers null. */
  readonly body?: DrawPart
  /** Under the row, above the children. */
  readonly below?: DrawPart
  /** The body shows the children, so that none stand under the row. */
  readonly showsChildren?: true
  /**
   * In pixels, of what is drawn besides a caption, in a column of this width: keeps the place of rows
   * that are still loading or too far away to be drawn. Those of text are measured by it.
   */
  readonly height?: (block: Block, width: number) => number
  /** It is text, which the shells for phones have a menu and a handle for. */
  readonly hasHandle?: true
}
