/**
 * What the table in `rowKinds.tsx` says about a kind of block. To add a kind, name it in
 * `BlockKind` (`model/blocks/blockKinds.ts`); the compiler then points to every table that needs an
 * entry. Media use `inside`, which puts them above their caption in the text box. An empty record
 * shows the text.
 */
import type { HTMLAttributes, MouseEvent, ReactNode } from "react"
import type { Block } from "#model/blocks/block.ts"
import type { CellPlace } from "#model/kinds/table.ts"

/**
 * The values that the parts of a row are drawn from. The note and its tree come from the outline's
 * context.
 */
export interface RowContext {
  readonly id: string
  readonly block: Block
  readonly pane: string
  /** Whether the caret is in the row. */
  readonly editing: boolean
  /** The cell with the caret, if the block is a table. */
  readonly cell: CellPlace | undefined
  /** Whether the row is the end of the selection that the keys move. Its tools are then visible. */
  readonly active: boolean
  /** A short text from the block, for labels that tell its controls from those of other rows. */
  readonly words: string
  /** Makes the marker as large as a bullet of this kind. */
  readonly markerClass: string
  readonly textClass: string
  readonly textRole: TextRole | undefined
  /** In pixels; computed by `height` in `RowKind`. */
  readonly height: number
  readonly openMenu: (event: MouseEvent) => void
  /** Let the mouse drag the block by the checkbox that it has in place of a bullet. */
  readonly checkboxDrag?: Pick<HTMLAttributes<Element>, "onMouseDown" | "onClickCapture">
}

export type TextRole =
  | { readonly role: "heading"; readonly "aria-level": number }
  | { readonly role: "blockquote" | "note" }

export type DrawPart = (row: RowContext) => ReactNode

export interface RowLayout {
  readonly row?: string
  /**
   * The classes of the marker. It is twice as high as the middle of the first line, which centres
   * its content on that line.
   */
  readonly marker: string
  readonly text?: string
  /** The height of a row with one line, and of each further line, for rows that aren't drawn. */
  readonly height: number
  readonly line: number
}

export const plainLayout: RowLayout = { marker: "h-7", height: 28, line: 24 }

export interface RowKind {
  readonly layout?: RowLayout
  /** In the other parts of a note, where headings stand closer together. */
  readonly partLayout?: RowLayout
  /** The role of the text for screen readers. */
  readonly role?: TextRole
  /** Replaces the bullet. */
  readonly marker?: DrawPart
  /**
   * What documents show before the block: a dot, or a grip that is always visible. Without it, the grip
   * shows on hover.
   */
  readonly bullet?: "dot" | "grip"
  /** Drawn in the text box, before the text or the caption. */
  readonly inside?: DrawPart
  /** Replaces the text box, unless it returns null. */
  readonly body?: DrawPart
  /** Drawn below the row, above its children. */
  readonly below?: DrawPart
  /** The body itself shows the children, so they get no rows. */
  readonly showsChildren?: true
  /**
   * The height in pixels of everything except the text, in a column of the given width. It reserves
   * the place of rows that are loading or too far away to be drawn. Kinds without it are measured
   * by their text.
   */
  readonly height?: (block: Block, width: number) => number
  /** The native shells for phones show their menu and handle for this kind, since it is text. */
  readonly hasHandle?: true
}
