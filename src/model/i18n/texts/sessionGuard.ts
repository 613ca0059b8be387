/*
 * Guards the reader's unsent edits when a sign-in expires or another account signs in on the same
 * device. An expired sign-in lets writing go on and asks for a new sign-in. With a different
 * account, the texts explain what switching would clear, then offer either the way back to the
 * earlier account or discarding its edits, which takes a second confirmation.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The name with its contact and the unknown account are fragments that fit the {{account}} slot of
 * longer sentences, which is why "another account" starts in lower case. The keys ending in
 * Unknown serve when the number of unsent edits is not known: they carry no count and say only
 * that edits may be lost. Where a count exists, English has two forms, since 1 needs "that edit"
 * and 4 needs "those edits". Here {{account}} is the owner of the notes on the device and
 * {{current}} the one signed in now; exchanging them would tell the reader that the wrong edits
 * are at risk.
 */
export const sessionGuardTexts = {
  "sessionGuard.accountWithContact": [
    "{{name}}（{{contact}}）",
    "{{name}}（{{contact}}）",
    "{{name}} ({{contact}})",
  ],
  "sessionGuard.loginOwnerHint": [
    "这台设备上保存着{{account}}的笔记",
    "這台裝置上保存著{{account}}的筆記",
    "This device holds the notes of {{account}}",
  ],
  "sessionGuard.unknownAccount": ["另一个账号", "另一個帳號", "another account"],
  "sessionGuard.expired": [
    "登录已过期。可以继续写，重新登录后会同步。",
    "登入已過期。可以繼續寫，重新登入後會同步。",
    "Your sign-in has expired. Keep writing; your notes sync once you sign in again.",
  ],
  "sessionGuard.expiredPending": [
    "登录已过期，有 {{formattedCount}} 处修改等待上传。重新登录后会同步。",
    "登入已過期，有 {{formattedCount}} 處修改等待上傳。重新登入後會同步。",
    {
      one: "Your sign-in has expired. {{formattedCount}} edit is waiting to sync; sign in again to upload it.",
      other:
        "Your sign-in has expired. {{formattedCount}} edits are waiting to sync; sign in again to upload them.",
    },
  ],
  "sessionGuard.relogin": ["重新登录", "重新登入", "Sign in"],
  "sessionGuard.reloginSaveFailed": [
    "还没能保存刚写的内容，所以留在了这一页。请再试一次。",
    "還沒能儲存剛寫的內容，所以留在了這一頁。請再試一次。",
    "Your latest edits could not be saved yet, so you stayed on this page. Please try again.",
  ],
  "sessionGuard.switchTitle": [
    "这台设备上有另一个账号的修改",
    "這台裝置上有另一個帳號的修改",
    "This device holds edits of another account",
  ],
  "sessionGuard.switchHint": [
    "{{account}}还有 {{formattedCount}} 处修改没有上传，而现在登录的是{{current}}。换账号会清除这台设备上的笔记，没上传的修改就找不回来了。",
    "{{account}}還有 {{formattedCount}} 處修改沒有上傳，而現在登入的是{{current}}。換帳號會清除這台裝置上的筆記，沒上傳的修改就找不回來了。",
    {
      one: "{{formattedCount}} edit of {{account}} was never uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and that edit would be lost.",
      other:
        "{{formattedCount}} edits of {{account}} were never uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and those edits would be lost.",
    },
  ],
  "sessionGuard.switchHintUnknown": [
    "{{account}}可能还有修改没有上传，而现在登录的是{{current}}。换账号会清除这台设备上的笔记，没上传的修改就找不回来了。",
    "{{account}}可能還有修改沒有上傳，而現在登入的是{{current}}。換帳號會清除這台裝置上的筆記，沒上傳的修改就找不回來了。",
    "Some edits of {{account}} may never have been uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and such edits would be lost.",
  ],
  "sessionGuard.useOriginal": ["换回原来的账号", "換回原來的帳號", "Back to the other account"],
  "sessionGuard.discard": ["放弃这些修改…", "放棄這些修改…", "Discard these edits…"],
  "sessionGuard.discardTitle": [
    "放弃 {{formattedCount}} 处没上传的修改？",
    "放棄 {{formattedCount}} 處沒上傳的修改？",
    {
      one: "Discard {{formattedCount}} edit that was never uploaded?",
      other: "Discard {{formattedCount}} edits that were never uploaded?",
    },
  ],
  "sessionGuard.discardTitleUnknown": [
    "放弃可能没上传的修改？",
    "放棄可能沒上傳的修改？",
    "Discard edits that may not be uploaded?",
  ],
  "sessionGuard.discardHint": [
    "放弃后无法恢复。接着会下载{{current}}的笔记。",
    "放棄後無法復原。接著會下載{{current}}的筆記。",
    "This cannot be undone. The notes of {{current}} are downloaded next.",
  ],
  "sessionGuard.discardConfirm": ["放弃修改", "放棄修改", "Discard edits"],
  "sessionGuard.back": ["返回", "返回", "Back"],
} as const satisfies TextTable
