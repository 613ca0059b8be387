import type { TextTable } from "../textRow.ts"

export const noteFindTexts = {
  "noteFind.find": ["在笔记中查找", "在筆記中尋找", "Find in note"],
  "noteFind.menu": ["查找和替换", "尋找和取代", "Find and replace"],
  "noteFind.shortcutContext": [
    "当前笔记，编辑时也可用",
    "目前的筆記，編輯時也可用",
    "The note in view, also while editing",
  ],
} as const satisfies TextTable
