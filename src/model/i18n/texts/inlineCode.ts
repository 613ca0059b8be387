import type { TextTable } from "../textRow.ts"

export const inlineCodeTexts = {
  "inlineCode.shortcut": [
    "把选中的文字变为行内代码",
    "把選取的文字變為行內程式碼",
    "Turn the selected text into code",
  ],
  "inlineCode.context": ["选中文字时", "選取文字時", "With text selected"],
} as const satisfies TextTable
