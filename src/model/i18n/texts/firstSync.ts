/*
 * Supplies the wording for a screen that makes the user wait while notes are downloaded, upgraded,
 * matched again or updated in bulk. Titles name the reason for the wait, hints say what it means
 * for the user, and the remaining rows cover the stages and the progress count. The three strings
 * in a row are Simplified Chinese, Traditional Chinese and English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Several rows are promises about sync behaviour: that the wait happens once, that downloaded
 * parts survive going offline, and that closing the page doesn't lose the place. They have to
 * change along with that behaviour. In `firstSync.progress`, `{{v0}}` is the part done and
 * `{{v1}}` the total, so 120 and 500 give "120 of 500 changes" in English.
 */
export const firstSyncTexts = {
  "firstSync.titleNewDevice": [
    "正在把笔记下载到这台设备",
    "正在把筆記下載到這台裝置",
    "Bringing your notes to this device",
  ],
  "firstSync.titleOtherUser": [
    "正在下载这个账号的笔记",
    "正在下載這個帳號的筆記",
    "Downloading the notes of this account",
  ],
  "firstSync.titleUpgrade": [
    "正在更新本地数据",
    "正在更新本機資料",
    "Updating the notes on this device",
  ],
  "firstSync.titleResync": ["正在重新同步笔记", "正在重新同步筆記", "Syncing your notes again"],
  "firstSync.titleBusy": ["正在接收大量更新", "正在接收大量更新", "Receiving a lot of changes"],
  "firstSync.hint": [
    "只有这一次需要等待。以后打开就能写，没有网络也一样。",
    "只有這一次需要等待。以後開啟就能寫，沒有網路也一樣。",
    "You only wait this once. From then on your notes open at once, even offline.",
  ],
  "firstSync.hintResync": [
    "笔记都在，正在和云端核对。完成后就能继续写。",
    "筆記都在，正在和雲端核對。完成後就能繼續寫。",
    "Your notes are safe and being matched with the cloud. You can write again when this is done.",
  ],
  "firstSync.hintBusy": [
    "其他设备上的大量修改正在写入这台设备。完成后就能继续写。",
    "其他裝置上的大量修改正在寫入這台裝置。完成後就能繼續寫。",
    "Many edits from your other devices are being saved here. You can write again when this is done.",
  ],
  "firstSync.offlineHint": [
    "下载会在连上网络后继续，已经下载的部分不会丢。",
    "下載會在連上網路後繼續，已經下載的部分不會遺失。",
    "The download goes on when you are back online. What has arrived so far is kept.",
  ],
  "firstSync.preparing": ["正在准备…", "正在準備…", "Getting ready…"],
  "firstSync.preparingBusy": ["正在整理更新…", "正在整理更新…", "Sorting the changes…"],
  "firstSync.applying": ["正在写入…", "正在寫入…", "Saving…"],
  "firstSync.progress": ["{{v0}} / {{v1}} 条", "{{v0}} / {{v1}} 筆", "{{v0}} of {{v1}} changes"],
  "firstSync.progressLabel": ["下载进度", "下載進度", "Download progress"],
  "firstSync.closeHint": [
    "可以关闭页面，下次会接着下载。",
    "可以關閉頁面，下次會接著下載。",
    "You may close the page; the download picks up where it left off.",
  ],
} as const satisfies TextTable
