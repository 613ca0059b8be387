/*
 * Wording for turning selected text into inline code: the shortcut's description, the request for
 * a usable selection and the context the shortcut needs.
 */
import type { TextTable } from "../textRow.ts"

export const inlineCodeTexts = {
  "inlineCode.shortcut": [
    "把选中的文字变为行内代码",
    "把選取的文字變為行內程式碼",
    "Turn the selected text into code",
  ],
  "inlineCode.selectText": [
    "请在一个块内选中不含链接的文字，再转为行内代码",
    "請在一個區塊內選取不含連結的文字，再轉為行內程式碼",
    "Select text without links inside one block to turn it into code",
  ],
  "inlineCode.context": ["选中文字时", "選取文字時", "With text selected"],
} as const satisfies TextTable
