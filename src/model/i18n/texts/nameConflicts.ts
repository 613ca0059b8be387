/*
 * Explains why a title or alias is refused: it exists already, is an alias elsewhere, is listed
 * twice or repeats the title. In nameConflicts.alias, {{name}} is the wanted name and {{title}}
 * the item that has it.
 */
import type { TextTable } from "../textRow.ts"

export const nameConflictsTexts = {
  "nameConflicts.title": [
    "已有名为“{{title}}”的内容。",
    "已有名為「{{title}}」的內容。",
    "“{{title}}” already exists.",
  ],
  "nameConflicts.alias": [
    "“{{name}}”已是“{{title}}”的别名。",
    "「{{name}}」已是「{{title}}」的別名。",
    "“{{name}}” is already an alias of “{{title}}”.",
  ],
  "nameConflicts.duplicate": [
    "“{{name}}”重复了。",
    "「{{name}}」重複了。",
    "“{{name}}” is there twice.",
  ],
  "nameConflicts.selfTitle": [
    "“{{name}}”已是标题。",
    "「{{name}}」已是標題。",
    "“{{name}}” already is the title.",
  ],
  "nameConflicts.view": ["查看", "查看", "View"],
  "nameConflicts.warning": ["名称冲突", "名稱衝突", "Name already taken"],
} as const satisfies TextTable
