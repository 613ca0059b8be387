/*
 * Words the page that lists keyboard shortcuts: its introduction, a search field with its empty
 * result, the choice of keyboard, and a part on typing triggers and the mouse. It also explains
 * the arrow used for keys pressed one after another.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Only {{mod}} in the search hint is a placeholder; the [[ and (( in the typing help are the
 * literal characters a reader types. The limit of one second for key sequences is written into the
 * sentence in each language, so a change to the timing has to be made here too.
 */
export const shortcutsPageTexts = {
  "shortcutsPage.intro": [
    "大纲的快捷键与常见的大纲笔记工具一致；每一项都注明在哪里有效。",
    "大綱的快速鍵與常見的大綱筆記工具一致；每一項都註明在哪裡有效。",
    "Outline keys follow the habits of other outliners. Each entry says where it works.",
  ],
  "shortcutsPage.searchShortcuts": ["搜索快捷键", "搜尋快速鍵", "Search shortcuts"],
  "shortcutsPage.searchAnActionOrKeyEG": [
    "搜索操作或按键，例如 {{mod}}",
    "搜尋操作或按鍵，例如 {{mod}}",
    "Search for an action or a key, such as {{mod}}",
  ],
  "shortcutsPage.shortcutPlatform": ["键盘", "鍵盤", "Keyboard"],
  "shortcutsPage.noMatchingShortcuts": [
    "没有匹配的快捷键。",
    "沒有符合的快速鍵。",
    "No shortcut matches.",
  ],
  "shortcutsPage.meansPressInSequenceWithin1Second": [
    "→ 表示在 1 秒内依次按下",
    "→ 表示在 1 秒內依序按下",
    "→ means one after the other, within a second",
  ],
  "shortcutsPage.typingTriggersAndMouseActions": ["输入和鼠标", "輸入和滑鼠", "Typing and mouse"],
  "shortcutsPage.typeToLinkAnObjectToReference": [
    "输入 [[ 链接笔记，(( 引用块，# 添加标签，/ 打开命令菜单。",
    "輸入 [[ 連結筆記，(( 引用區塊，# 加上標籤，/ 開啟指令選單。",
    "Type [[ to link a note, (( to reference a block, # to add a tag and / for commands.",
  ],
} as const satisfies TextTable
