/*
 * Holds the wording of the menu of a block: the kinds it can be shown as, and the actions of
 * copying, deleting and folding.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The number in a heading's key is the level that its label names, so `heading2` reads "Heading
 * 2"; the levels here run from 2 to 4. `copied` is the general notice, while `refCopied` says that
 * a block reference was copied.
 */
export const blockMenuTexts = {
  "blockMenu.displayAs": ["显示为", "顯示為", "Show as"],
  "blockMenu.copied": ["已复制", "已複製", "Copied"],
  "blockMenu.refCopied": ["已复制块引用", "已複製區塊參照", "Block reference copied"],
  "blockMenu.copyBlockReference": ["复制块引用", "複製區塊參照", "Copy block reference"],
  "blockMenu.delete": ["删除", "刪除", "Delete"],
  "blockMenu.text": ["正文", "內文", "Text"],
  "blockMenu.heading2": ["二级标题", "二級標題", "Heading 2"],
  "blockMenu.heading3": ["三级标题", "三級標題", "Heading 3"],
  "blockMenu.heading4": ["四级标题", "四級標題", "Heading 4"],
  "blockMenu.bulletList": ["项目符号列表", "項目符號清單", "Bulleted list"],
  "blockMenu.numberedList": ["编号列表", "編號清單", "Numbered list"],
  "blockMenu.quote": ["引用", "引用", "Quote"],
  "blockMenu.callout": ["提示块", "提示區塊", "Callout"],
  "blockMenu.toDo": ["待办", "待辦", "To-do"],
  "blockMenu.codeBlock": ["代码块", "程式碼區塊", "Code block"],
  "blockMenu.collapse": ["收起", "收合", "Fold"],
  "blockMenu.expand": ["展开", "展開", "Unfold"],
} as const satisfies TextTable
