/*
 * Wording for the head of a note: its title, type, description, tags and aliases, with the actions
 * that change them.
 */
import type { TextTable } from "../textRow.ts"

/**
 * objectHeader.aliasChanged and objectHeader.aliasSaveFailed are separate cases: the first says
 * that the alias was altered in the meantime and asks for another try, the second that saving
 * failed. The alias field takes several names at once, so “a, b” stands for two aliases.
 */
export const objectHeaderTexts = {
  "objectHeader.description": ["描述", "描述", "Description"],
  "objectHeader.aliases": ["别名", "別名", "Aliases"],
  "objectHeader.tags": ["标签", "標籤", "Tags"],
  "objectHeader.objectTitle": ["标题", "標題", "Title"],
  "objectHeader.changeType": [
    "类型：{{type}}，点按更改",
    "類型：{{type}}，點按更改",
    "Type: {{type}}. Change it",
  ],
  "objectHeader.convertTo": ["转换为", "轉換為", "Turn into"],
  "objectHeader.shortDescription": ["简短描述", "簡短描述", "Short description"],
  "objectHeader.describeItInOneSentence": [
    "用一句话描述",
    "用一句話描述",
    "Describe it in a sentence",
  ],
  "objectHeader.addAlias": ["添加别名", "新增別名", "Add an alias"],
  "objectHeader.editAlias": [
    "编辑别名“{{value}}”",
    "編輯別名「{{value}}」",
    "Edit alias “{{value}}”",
  ],
  "objectHeader.removeAlias": [
    "移除别名“{{value}}”",
    "移除別名「{{value}}」",
    "Remove alias “{{value}}”",
  ],
  "objectHeader.aliasesSeparatedByCommas": [
    "别名，可用逗号分隔",
    "別名，可用逗號分隔",
    "Aliases, separated by commas",
  ],
  "objectHeader.aliasChanged": [
    "这个别名刚被改动，请再试一次",
    "這個別名剛被更動，請再試一次",
    "This alias has just changed. Try again.",
  ],
  "objectHeader.aliasSaveFailed": ["别名没能保存", "別名未能儲存", "The alias couldn’t be saved"],
} as const satisfies TextTable
