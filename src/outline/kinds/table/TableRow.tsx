/*
 * Draws one row of a table, with an editor in the cell that has the caret and a plain view of the
 * content in the others. Alignment and colours come unchecked from the block, so each is compared
 * with a fixed list before it reaches the style. A press first reports its place and then starts
 * editing there.
 */
import { type CSSProperties, type MouseEvent, memo } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { type CellPlace, tablePalette } from "#model/kinds/table.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { startEditingAt } from "../../pane/startEditing.ts"

interface TableRowProps {
  readonly id: string
  readonly pane: string
  readonly row: number
  readonly cells: readonly InlineContent[]
  readonly isHeader: boolean
  readonly hasHeaderColumn: boolean
  /** As stored in the block, like the colours, and therefore unchecked. */
  readonly align: unknown
  readonly colors: unknown
  /**
   * The columns of the cell with the caret and of the cell that the tools act on; null when they
   * are in other rows.
   */
  readonly edited: number | null
  /**
   * May differ from `edited`: the tools keep acting on a cell after the caret has left it.
   */
  readonly current: number | null
  readonly onPress: (place: CellPlace) => void
}

/**
 * Undefined for a value that is no list, as well as for an index beyond its end.
 */
export const itemAt = (list: unknown, index: number): unknown =>
  Array.isArray(list) ? list[index] : undefined

/**
 * Returns a colour only if the palette has it, so other stored values are drawn as no colour. For
 * ["#bbf7d0", null], column 0 is green and column 1 has none.
 */
export const cellColorOf = (rowColors: unknown, column: number): string | undefined =>
  tablePalette.find(color => color === itemAt(rowColors, column))

/**
 * Any other stored value, "left" included, sets no alignment and leaves it to the style sheet.
 */
const alignments = ["center", "right"] as const

const editor = attributeSelector("blockEditor")

/** Memoised, so that a key only draws the row in which it changes something. */
export const TableRow = memo((props: TableRowProps) => {
  const { id, pane, row, cells, isHeader, hasHeaderColumn, align, colors } = props
  const { edited, current, onPress } = props
  const startCell = (event: MouseEvent, column: number) => {
    const place = [row, column] as const
    // Reported even when the press lands in the open editor, so that the tools move to this cell
    // in either case.
    onPress(place)
    // A press inside an open editor is left to that editor; starting again would replace the edit
    // in progress.
    if (!(event.target as Element).closest(editor)) startEditingAt(pane, id, event, place)
  }
  return (
    <tr>
      {cells.map((content, column) => {
        // The header row goes first when the role is chosen, so the corner cell of a table with
        // both headers is a column header.
        const isRowHeader = hasHeaderColumn && column === 0
        // Without a colour this is undefined, and React then leaves out both `data-colored` and
        // the CSS variable.
        const color = cellColorOf(colors, column)
        return (
          <td
            key={column}
            data-cell={`${row}:${column}`}
            data-colored={color && ""}
            role={isHeader ? "columnheader" : isRowHeader ? "rowheader" : undefined}
            lang={textLanguageHint(contentPlainText(content))}
            className={classNames(
              (isHeader || isRowHeader) && "table-header",
              edited === column && "table-edited",
              current === column && "table-current",
            )}
            style={
              {
                textAlign: alignments.find(side => side === itemAt(align, column)),
                "--cell-color": color,
              } as CSSProperties
            }
            onMouseDown={event => startCell(event, column)}
          >
            {edited === column ? <EditorHost id={id} /> : <InlineContentView content={content} />}
          </td>
        )
      })}
    </tr>
  )
})
