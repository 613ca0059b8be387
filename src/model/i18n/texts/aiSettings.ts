/*
 * Holds the wording of the setting that turns on the search for notes close in meaning.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `relatedAbout` tells users that their texts are compared on the server; if that changes, all
 * three languages must change with it. No row takes a parameter.
 */
export const aiSettingsTexts = {
  "aiSettings.section": ["相关笔记", "相關筆記", "Related notes"],
  "aiSettings.hint": [
    "为打开的笔记找出意思相近的其他笔记。",
    "為開啟的筆記找出意思相近的其他筆記。",
    "Finds other notes that are close in meaning to the one you are reading.",
  ],
  "aiSettings.relatedAbout": [
    "打开后，笔记的文字会在服务器上比较，结果显示在右侧面板。",
    "開啟後，筆記的文字會在伺服器上比較，結果顯示在右側面板。",
    "When on, the texts of your notes are compared on the server, and the panel on the right shows what is close.",
  ],
  "aiSettings.relatedStart": [
    "第一次需要几分钟，之后会自动更新。",
    "第一次需要幾分鐘，之後會自動更新。",
    "The first time takes a few minutes. After that it keeps up by itself.",
  ],
} as const satisfies TextTable
