/*
 * Words the screen shown when a page fails, with a button that saves before it reloads.
 */
import type { TextTable } from "../textRow.ts"

/**
 * These texts make promises the caller has to keep: message says that edits are saved before the
 * reload, and saveFailed says that the page was not reloaded. Reloading after a failed save would
 * make both untrue.
 */
export const crashTexts = {
  "crash.title": ["这一页出了问题", "這一頁出了問題", "Something went wrong on this page"],
  "crash.message": [
    "你写的内容都还在，重新加载前会先保存。",
    "你寫的內容都還在，重新載入前會先儲存。",
    "What you wrote is still here and is saved before the page reloads.",
  ],
  "crash.reload": ["保存并重新加载", "儲存並重新載入", "Save and reload"],
  "crash.saving": ["正在保存…", "正在儲存…", "Saving…"],
  "crash.saveFailed": [
    "还没能保存，所以没有重新加载。请再试一次。",
    "還沒能儲存，所以沒有重新載入。請再試一次。",
    "Your edits could not be saved yet, so the page was not reloaded. Please try again.",
  ],
} as const satisfies TextTable
