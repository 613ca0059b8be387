import type { TextTable } from "../textRow.ts"

export const historyTexts = {
  "history.undoneElsewhere": [
    "已撤销《{{title}}》中的修改",
    "已復原《{{title}}》中的修改",
    "Undid a change in “{{title}}”",
  ],
  "history.redoneElsewhere": [
    "已重做《{{title}}》中的修改",
    "已重做《{{title}}》中的修改",
    "Redid a change in “{{title}}”",
  ],
} as const satisfies TextTable
