/*
 * Words the popup that appears while typing to link a note, choose a tag, run a command, search
 * blocks or pick a date. Besides the name of each list it holds the prompts for input that is
 * still too short, the entries that create something new, and the hints on which keys insert and
 * which leave the text alone.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The createAs row ends openly, as in "Create “Plan” as", so that the type can follow it; adding a
 * full stop would break the phrase. The two tag hints describe different behaviour: under tagHint
 * Enter inserts the tag, while tagHintPick says a tag must first be chosen with the down arrow.
 * The block prompt states a minimum of two characters, which must agree with the length at which
 * the search begins.
 */
export const suggestPopupTexts = {
  "suggestPopup.chooseObject": ["选择要链接的笔记", "選擇要連結的筆記", "Choose a note to link to"],
  "suggestPopup.chooseTag": ["选择标签", "選擇標籤", "Choose a tag"],
  "suggestPopup.slashMenu": ["命令", "指令", "Commands"],
  "suggestPopup.searchBlocks": ["搜索块", "搜尋區塊", "Search blocks"],
  "suggestPopup.pickDate": ["选择日期", "選擇日期", "Choose a date"],
  "suggestPopup.createAs": [
    "把“{{title}}”新建为",
    "把「{{title}}」新增為",
    "Create “{{title}}” as",
  ],
  "suggestPopup.createOther": ["新建为其他类型", "新增為其他類型", "Create as another type"],
  "suggestPopup.createTag": ["新建标签“{{name}}”", "新增標籤「{{name}}」", "New tag “{{name}}”"],
  "suggestPopup.enterATitle": ["输入笔记的标题", "輸入筆記的標題", "Type the title of a note"],
  "suggestPopup.enterTextToSearchBlocks": [
    "输入至少两个字来搜索块",
    "輸入至少兩個字來搜尋區塊",
    "Type two characters or more to search blocks",
  ],
  "suggestPopup.tagHint": [
    "按 Enter 插入标签，按 Esc 保留文字",
    "按 Enter 插入標籤，按 Esc 保留文字",
    "Enter inserts the tag, Esc keeps the text",
  ],
  "suggestPopup.tagHintPick": [
    "按 ↓ 选择标签，或继续输入文字",
    "按 ↓ 選擇標籤，或繼續輸入文字",
    "↓ chooses a tag, or just keep typing",
  ],
  "suggestPopup.cancelReference": [
    "按 Esc 保留文字，不插入链接",
    "按 Esc 保留文字，不插入連結",
    "Esc keeps the text without a link",
  ],
} as const satisfies TextTable
