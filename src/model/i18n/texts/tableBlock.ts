/*
 * Labels and hints for editing a table: resizing, inserting and deleting rows and columns, header
 * and color choices, and the notice after a paste that was cut short.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The character 列 means column in the Simplified texts but row in the Traditional ones, where a
 * column is 欄, so one can't be converted into the other character by character. In pasteCut only
 * the row number is filled in; the limit of 50 columns is written out in all three languages and
 * has to be edited in each if it changes.
 */
export const tableBlockTexts = {
  "tableBlock.tools": ["表格工具", "表格工具", "Table tools"],
  "tableBlock.resizeColumn": [
    "拖动调整列宽，双击恢复等宽",
    "拖曳調整欄寬，按兩下恢復等寬",
    "Drag to resize, double-click for equal widths",
  ],
  "tableBlock.insertRowBelow": ["在下方插入行", "在下方插入列", "Insert row below"],
  "tableBlock.insertColumnRight": ["在右侧插入列", "在右側插入欄", "Insert column to the right"],
  "tableBlock.deleteCurrentRow": ["删除当前行", "刪除目前的列", "Delete this row"],
  "tableBlock.deleteCurrentColumn": ["删除当前列", "刪除目前的欄", "Delete this column"],
  "tableBlock.headerRow": ["标题行", "標題列", "Header row"],
  "tableBlock.headerColumn": ["标题列", "標題欄", "Header column"],
  "tableBlock.cellColor": ["单元格颜色", "儲存格顏色", "Cell color"],
  "tableBlock.noColor": ["无颜色", "無顏色", "No color"],
  "tableBlock.leaveTable": [
    "在表格下方继续写",
    "在表格下方繼續寫",
    "Go on writing below the table",
  ],
  "tableBlock.pasteCut": [
    "表格太大，只粘贴了前 {{rows}} 行（最多 50 列）",
    "表格太大，只貼上了前 {{rows}} 列（最多 50 欄）",
    "The table was too large. The first {{rows}} rows were pasted, with at most 50 columns.",
  ],
} as const satisfies TextTable
