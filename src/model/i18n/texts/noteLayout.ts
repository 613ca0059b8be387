/*
 * Wording for choosing between the outline and document layouts, for a single note, a type, a
 * batch of notes or as the default. The names of the two layouts are rows of their own, and the
 * other sentences take one in through {{layout}}. The confirmations tell how many notes will
 * change before the change is made.
 */
import type { TextTable } from "../textRow.ts"

/**
 * A note's own choice comes before that of its type: a note set to Document stays so when its type
 * is set to Outline. In noteLayout.batchConfirmBody and noteLayout.batchDone the Chinese columns
 * use {{count}} and the English one {{formattedCount}}, so both values must be passed or one
 * language is left with an unfilled slot. noteLayout.batchTitle takes its number as {{n}}.
 */
export const noteLayoutTexts = {
  "noteLayout.outline": ["大纲", "大綱", "Outline"],
  "noteLayout.document": ["文档", "文件", "Document"],
  "noteLayout.followDefault": ["跟随默认", "跟隨預設", "As usual"],
  "noteLayout.batchNothing": [
    "这些笔记已经是“{{layout}}”",
    "這些筆記已經是「{{layout}}」",
    "They already are shown as “{{layout}}”",
  ],
  "noteLayout.batchTitle": ["全部 {{n}} 篇的布局", "全部 {{n}} 篇的版面", "Layout of all {{n}}"],
  "noteLayout.batchConfirmTitle": [
    "全部改为“{{layout}}”？",
    "全部改為「{{layout}}」？",
    "Show all as “{{layout}}”?",
  ],
  "noteLayout.batchConfirmBody": [
    "{{count}} 篇笔记会改为“{{layout}}”。",
    "{{count}} 篇筆記會改為「{{layout}}」。",
    "{{formattedCount}} notes will change to “{{layout}}”.",
  ],
  "noteLayout.cancel": ["取消", "取消", "Cancel"],
  "noteLayout.confirm": ["更改", "變更", "Change"],
  "noteLayout.batchDone": [
    "{{count}} 篇笔记已改为“{{layout}}”",
    "{{count}} 篇筆記已改為「{{layout}}」",
    "{{formattedCount}} notes now shown as “{{layout}}”",
  ],
  "noteLayout.menu": ["笔记布局", "筆記版面", "Note layout"],
  "noteLayout.writePart": ["写 {{part}}", "寫 {{part}}", "Write in {{part}}"],
  "noteLayout.typeHint": [
    "这个类型的笔记都用它，除非某篇笔记自己选了别的。",
    "這個類型的筆記都用它，除非某篇筆記自己選了別的。",
    "For all notes of this type that haven’t chosen one of their own.",
  ],
  "noteLayout.followSystem": [
    "跟随默认（{{layout}}）",
    "跟隨預設（{{layout}}）",
    "As usual ({{layout}})",
  ],
  "noteLayout.systemSetting": ["默认布局", "預設版面", "Usual layout"],
  "noteLayout.systemHint": [
    "没有自己布局的笔记这样打开。",
    "沒有自己版面的筆記這樣開啟。",
    "How notes open that have no layout of their own.",
  ],
  "noteLayout.confirmTitle": [
    "默认用“{{layout}}”布局？",
    "預設用「{{layout}}」版面？",
    "Use the {{layout}} layout from now on?",
  ],
  "noteLayout.confirmBody": [
    "{{count}} 篇已有的笔记也会改用“{{layout}}”布局。文字不会变。",
    "{{count}} 篇已有的筆記也會改用「{{layout}}」版面。文字不會變。",
    {
      one: "{{count}} note that you have will open as {{layout}} too. Its text stays the same.",
      other:
        "{{count}} notes that you have will open as {{layout}} too. Their text stays the same.",
    },
  ],
  "noteLayout.toOutline": [
    "这篇笔记用大纲布局",
    "這篇筆記用大綱版面",
    "Show this note as an outline",
  ],
  "noteLayout.toDocument": [
    "这篇笔记用文档布局",
    "這篇筆記用文件版面",
    "Show this note as a document",
  ],
  "noteLayout.notHere": ["先打开一篇笔记", "先開啟一篇筆記", "Open a note first"],
  "noteLayout.changed": [
    "已改用“{{layout}}”布局",
    "已改用「{{layout}}」版面",
    "Now shown as {{layout}}",
  ],
} as const satisfies TextTable
