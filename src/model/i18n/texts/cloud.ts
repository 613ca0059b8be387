/*
 * Words the messages for edits that clash with a change made on another device or with a title
 * already in use.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Each message states an outcome, so choose by what really happened: nameConflict says the old
 * title stayed, renamed says a new one was given, and atomicRejected promises that nothing
 * changed. With v0 set to Plan 2, renamed ends in: the note is now called “Plan 2”.
 */
export const cloudTexts = {
  "cloud.atomicRejected": [
    "操作没有完成：相关内容刚在其他设备上改过。什么都没有改变，请再试一次。",
    "操作沒有完成：相關內容剛在其他裝置上改過。什麼都沒有改變，請再試一次。",
    "This could not be completed because another device had changed the same notes. Nothing was changed; please try again.",
  ],
  "cloud.nameConflict": [
    "这个标题已被占用，已恢复原来的标题",
    "這個標題已被使用，已恢復原來的標題",
    "That title is already taken. The old title was kept.",
  ],
  "cloud.redirected": [
    "你编辑的笔记已合并到另一篇，修改也放到了那里",
    "你編輯的筆記已合併到另一篇，修改也放到了那裡",
    "The note you edited had been merged into another one. Your edits are there now.",
  ],
  "cloud.renamed": [
    "标题已被占用，已改名为「{{v0}}」",
    "標題已被使用，已改名為「{{v0}}」",
    "The title was already taken, so the note is now called “{{v0}}”.",
  ],
  "cloud.loadingBody": ["正在打开笔记…", "正在開啟筆記…", "Opening the note…"],
} as const satisfies TextTable
