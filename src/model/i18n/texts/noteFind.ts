/*
 * Words the search and replace controls of a note, their results, and their entries in the menu
 * and the list of shortcuts.
 */
import type { TextTable } from "../textRow.ts"

/**
 * noteFind.count puts the current match before the total: the third of ten reads “3/10” in Chinese
 * and “3 of 10” in English. noteFind.undoTooLate is for a replacement that was followed by other
 * edits; it sends the user to step-by-step undo, which takes back the newer changes first.
 */
export const noteFindTexts = {
  "noteFind.toggleReplace": ["替换", "取代", "Replace"],
  "noteFind.findPlaceholder": ["查找", "尋找", "Find"],
  "noteFind.replacePlaceholder": ["替换为", "取代為", "Replace with"],
  "noteFind.noResults": ["无结果", "無結果", "No results"],
  "noteFind.count": ["{{current}}/{{total}}", "{{current}}/{{total}}", "{{current}} of {{total}}"],
  "noteFind.matchCase": ["区分大小写", "區分大小寫", "Match case"],
  "noteFind.previous": ["上一个", "上一個", "Previous match"],
  "noteFind.next": ["下一个", "下一個", "Next match"],
  "noteFind.close": ["关闭", "關閉", "Close"],
  "noteFind.replace": ["替换", "取代", "Replace"],
  "noteFind.replaceAll": ["全部替换", "全部取代", "Replace all"],
  "noteFind.replacedCount": [
    "已替换 {{count}} 处",
    "已取代 {{count}} 處",
    { one: "{{count}} match replaced", other: "{{count}} matches replaced" },
  ],
  "noteFind.undo": ["撤销", "復原", "Undo"],
  "noteFind.undoTooLate": [
    "之后又有改动，请用撤销键逐步退回",
    "之後又有變動，請用復原鍵逐步退回",
    "There are newer changes. Undo them one by one instead.",
  ],
  "noteFind.notHere": [
    "先打开一篇笔记，再在其中查找",
    "先開啟一篇筆記，再在其中尋找",
    "Open a note first to search in it",
  ],
  "noteFind.find": ["在笔记中查找", "在筆記中尋找", "Find in note"],
  "noteFind.menu": ["查找和替换", "尋找和取代", "Find and replace"],
  "noteFind.shortcutContext": [
    "当前笔记，编辑时也可用",
    "目前的筆記，編輯時也可用",
    "The note in view, also while editing",
  ],
} as const satisfies TextTable
