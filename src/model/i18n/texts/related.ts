/*
 * Explains every outcome of looking for notes related to the open one. A lookup can be running,
 * fail because the server is busy or the device offline, or fail for another reason; the note
 * itself can be unread as yet, too short, or without matches. A separate group covers the kinds of
 * content for which no lookup is made, such as journal days, tags, tasks and templates.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Busy, offline and failed each have a partner ending in Stale, whose text says that the results
 * on show are from before; the plain forms speak as if there were nothing to show. Pending,
 * tooShort and empty must not be swapped, since each gives different advice: wait a few minutes,
 * write more, or accept that there are no matches yet. The keys starting with na state a fixed
 * fact about the kind of note, so they do not ask the reader to try again; naOther is worded
 * broadly enough for kinds without a row of their own.
 */
export const relatedTexts = {
  "related.loading": ["正在查找…", "正在尋找…", "Looking…"],
  "related.busy": [
    "服务器正忙，稍后再打开看看。",
    "伺服器正忙，稍後再開啟看看。",
    "The server is busy. Look again in a moment.",
  ],
  "related.offline": [
    "离线时不能查找相关笔记。",
    "離線時不能尋找相關筆記。",
    "Related notes can't be found while you are offline.",
  ],
  "related.failed": [
    "没能找到相关笔记。",
    "沒能找到相關筆記。",
    "Related notes couldn't be found.",
  ],
  "related.busyStale": [
    "服务器正忙，这是之前的结果。",
    "伺服器正忙，這是之前的結果。",
    "The server is busy. These are from before.",
  ],
  "related.offlineStale": [
    "现在离线，这是之前的结果。",
    "現在離線，這是之前的結果。",
    "You are offline. These are from before.",
  ],
  "related.failedStale": [
    "没能更新，这是之前的结果。",
    "沒能更新，這是之前的結果。",
    "They couldn't be updated. These are from before.",
  ],
  "related.pending": [
    "正在读这篇笔记，过几分钟再看看。",
    "正在讀這篇筆記，過幾分鐘再看看。",
    "This note is still being read. Look again in a few minutes.",
  ],
  "related.tooShort": [
    "再多写一点，就能找到相关的笔记。",
    "再多寫一點，就能找到相關的筆記。",
    "Write a little more, and related notes can be found.",
  ],
  "related.empty": ["还没有相关的笔记。", "還沒有相關的筆記。", "No related notes yet."],
  "related.naJournal": [
    "日记不查找相关笔记。",
    "日記不尋找相關筆記。",
    "The journal has no related notes.",
  ],
  "related.naTag": ["标签不查找相关笔记。", "標籤不尋找相關筆記。", "Tags have no related notes."],
  "related.naTask": [
    "任务不查找相关笔记。",
    "任務不尋找相關筆記。",
    "Tasks have no related notes.",
  ],
  "related.naQuery": [
    "数据库不查找相关笔记。",
    "資料庫不尋找相關筆記。",
    "Databases have no related notes.",
  ],
  "related.naTemplate": [
    "模板不查找相关笔记。",
    "範本不尋找相關筆記。",
    "Templates have no related notes.",
  ],
  "related.naTrash": ["这篇笔记在回收站里。", "這篇筆記在垃圾桶裡。", "This note is in the trash."],
  "related.naOther": [
    "这里没有相关笔记。",
    "這裡沒有相關筆記。",
    "There are no related notes here.",
  ],
  "related.insertLinkHint": [
    "在当前笔记里插入指向它的链接",
    "在目前的筆記裡插入指向它的連結",
    "Put a link to it into your note",
  ],
} as const satisfies TextTable
