/*
 * Covers saving selected lines as a template: the menu entry, the dialog that asks for a name, the
 * confirmation with its link to the result, and the message for an empty selection.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The English hint puts the number last, as in "Lines with all that is below them: 3", so the
 * sentence stays correct for 1 without plural forms. As that wording says, lines nested below the
 * counted ones are saved too.
 */
export const saveBlockTemplateTexts = {
  "saveBlockTemplate.title": ["存为模板", "存為範本", "Save as template"],
  "saveBlockTemplate.hint": [
    "{{count}} 行及其下级。以后可以插入到任何笔记。",
    "{{count}} 行及其下級。以後可以插入到任何筆記。",
    "Lines with all that is below them: {{count}}. You can insert them into any note.",
  ],
  "saveBlockTemplate.name": ["模板名称", "範本名稱", "Name of the template"],
  "saveBlockTemplate.save": ["保存", "儲存", "Save"],
  "saveBlockTemplate.done": ["已存为“{{name}}”", "已存為「{{name}}」", "Saved as {{name}}"],
  "saveBlockTemplate.open": ["打开", "開啟", "Open"],
  "saveBlockTemplate.nothing": [
    "先选中要保存的行",
    "先選取要儲存的行",
    "First select the lines to save",
  ],
  "saveBlockTemplate.menu": ["存为模板", "存為範本", "Save as template"],
} as const satisfies TextTable
