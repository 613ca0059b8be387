/*
 * Holds the wording for signing in and out, for a device whose notes belong to another account,
 * and for the account menu. `messages` spreads this table together with the others, and the keys
 * found here become part of `MessageKey`, so renaming one breaks the code that asks for it at
 * compile time. The longest group covers a device with notes of one account while another is
 * signed in: it words the choice between going back, saving the notes as a file, putting them into
 * the present account and discarding them.
 */
import type { TextTable } from "../languages.ts"

/**
 * `messages` spreads this table first, so a later table with an equal key would replace the text
 * here. Names in double braces must match in all three languages. Chinese needs one form where
 * English has `one` and `other`: with `count` 1 and `formattedCount` "1", `discardTitle` reads
 * "Discard 1 edit that was never uploaded?". The rows ending in `Unknown` name no number, for when
 * it isn't known. `takeFailed` adds the full stop after `{{reason}}`, so the reason comes without
 * one. `unknownAccount` is lower case in English because it can stand inside a sentence, as in
 * "This device holds the notes of another account".
 */
export const accountTexts = {
  "access.loginTitle": ["登录后开始写", "登入後開始寫", "Sign in to start writing"],
  "access.loginHint": [
    "笔记保存在这台设备上，并同步到你的其他设备。断网时也能继续写。",
    "筆記儲存在這台裝置上，並同步到你的其他裝置。離線時也能繼續寫。",
    "Your notes live on this device and stay in sync with your others. You can keep writing offline.",
  ],
  "access.loginOrRegister": ["登录或注册", "登入或註冊", "Sign in or sign up"],
  "access.loginMethodsHint": [
    "还没有账号？下一页会告诉你怎么得到一个。",
    "還沒有帳號？下一頁會告訴你怎麼得到一個。",
    "No account yet? The next page says how to get one.",
  ],
  "access.keptCopy": [
    "这台设备上还有没上传的修改。用原来的账号重新登录，就会继续上传。",
    "這台裝置上還有沒上傳的修改。用原來的帳號重新登入，就會繼續上傳。",
    "This device still holds edits that were not uploaded. Sign in with the same account to upload them.",
  ],
  "access.keptCopyLocked": [
    "这台设备上还有没上传的修改。请先用原来的账号登录，上传完再换账号。",
    "這台裝置上還有沒上傳的修改。請先用原來的帳號登入，上傳完再換帳號。",
    "This device still holds edits that were not uploaded. Sign in with the same account first; you can switch once they are uploaded.",
  ],
  "access.cookieRefused": [
    "浏览器没有保留登录状态。请允许这个网站使用 Cookie，然后重新登录。",
    "瀏覽器沒有保留登入狀態。請允許這個網站使用 Cookie，然後重新登入。",
    "The browser didn’t keep you signed in. Allow cookies for this site, then sign in again.",
  ],
  "access.insecureTitle": ["请通过 https 打开", "請透過 https 開啟", "Open this page over https"],
  "access.insecureHint": [
    "只有这样，浏览器才会把笔记保存在设备上：{{address}}",
    "只有這樣，瀏覽器才會把筆記儲存在裝置上：{{address}}",
    "Only then do browsers keep notes on the device: {{address}}",
  ],
  "access.offlineTitle": ["连不上服务器", "連不上伺服器", "Can’t reach the server"],
  "access.offlineHint": [
    "第一次使用需要联网登录。之后没有网络也能打开笔记。",
    "第一次使用需要連線登入。之後沒有網路也能開啟筆記。",
    "The first sign-in needs a connection. After that, your notes open without one.",
  ],
  "access.retry": ["重试", "重試", "Try again"],
  "access.logout": ["退出登录", "登出", "Sign out"],
  "access.logoutFailed": [
    "没能退出登录。请检查网络后再试。",
    "沒能登出。請檢查網路後再試。",
    "Couldn’t sign out. Check your connection and try again.",
  ],
  "access.sendingEdits": [
    "正在上传最后的修改…",
    "正在上傳最後的修改…",
    "Uploading your last edits…",
  ],
  "access.pendingUploads": [
    "还有修改没有上传，暂时不能退出登录。等同步完成后再试。",
    "還有修改沒有上傳，暫時不能登出。等同步完成後再試。",
    "Some edits are not uploaded yet. Sign out once syncing is done.",
  ],
  "access.singleUser": ["本机使用", "本機使用", "On this machine"],

  "sessionGuard.accountWithContact": [
    "{{name}}（{{contact}}）",
    "{{name}}（{{contact}}）",
    "{{name}} ({{contact}})",
  ],
  "sessionGuard.loginOwnerHint": [
    "这台设备上保存着“{{account}}”的笔记",
    "這台裝置上保存著「{{account}}」的筆記",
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
    "“{{account}}”还有 {{formattedCount}} 处修改没有上传，而现在登录的是“{{current}}”。换账号会清除这台设备上的笔记，没上传的修改就找不回来了。",
    "「{{account}}」還有 {{formattedCount}} 處修改沒有上傳，而現在登入的是「{{current}}」。換帳號會清除這台裝置上的筆記，沒上傳的修改就找不回來了。",
    {
      one: "{{formattedCount}} edit of {{account}} was never uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and that edit would be lost.",
      other:
        "{{formattedCount}} edits of {{account}} were never uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and those edits would be lost.",
    },
  ],
  "sessionGuard.switchHintUnknown": [
    "“{{account}}”可能还有修改没有上传，而现在登录的是“{{current}}”。换账号会清除这台设备上的笔记，没上传的修改就找不回来了。",
    "「{{account}}」可能還有修改沒有上傳，而現在登入的是「{{current}}」。換帳號會清除這台裝置上的筆記，沒上傳的修改就找不回來了。",
    "Some edits of {{account}} may never have been uploaded, and you are signed in as {{current}}. Switching clears the notes on this device, and such edits would be lost.",
  ],
  "sessionGuard.takeTitle": [
    "把这台设备上的笔记放进这个账号？",
    "要把這台裝置上的筆記放進這個帳號嗎？",
    "Put the notes of this device into this account?",
  ],
  "sessionGuard.takeHint": [
    "服务器丢失了原来的账号“{{account}}”，但它的笔记还在这台设备上。如果是你的笔记，可以放进现在登录的“{{current}}”，那里已经写好的内容都会保留。",
    "伺服器遺失了原來的帳號「{{account}}」，但它的筆記還在這台裝置上。如果是你的筆記，可以放進現在登入的「{{current}}」，那裡已經寫好的內容都會保留。",
    "The server has lost the earlier account “{{account}}”, but its notes are still on this device. If they are yours, they can go into “{{current}}”, where you are signed in now, beside what is written there already.",
  ],
  "sessionGuard.take": ["放进这个账号", "放進這個帳號", "Put them into this account"],
  "sessionGuard.takingFiles": [
    "正在发送图片和文件…",
    "正在傳送圖片和檔案…",
    "Sending pictures and files…",
  ],
  "sessionGuard.takingNotes": ["正在放入笔记…", "正在放入筆記…", "Putting in the notes…"],
  "sessionGuard.takenWithoutText": [
    "有 {{formattedCount}} 篇笔记的正文还不完整。",
    "有 {{formattedCount}} 篇筆記的正文還不完整。",
    {
      one: "{{formattedCount}} note came without its whole text.",
      other: "{{formattedCount}} notes came without their whole text.",
    },
  ],
  "sessionGuard.takenWithoutFiles": [
    "有 {{formattedCount}} 个图片或文件还缺着。",
    "有 {{formattedCount}} 個圖片或檔案還缺著。",
    {
      one: "{{formattedCount}} picture or file is missing.",
      other: "{{formattedCount}} pictures or files are missing.",
    },
  ],
  "sessionGuard.takenFromOthers": [
    "缺少的内容可能在你的其他设备上。请在那里也登录，把那里的笔记放进这个账号。",
    "缺少的內容可能在你的其他裝置上。請在那裡也登入，把那裡的筆記放進這個帳號。",
    "Your other devices may have what is missing. Sign in there, too, and put their notes into this account.",
  ],
  "sessionGuard.takeFailed": [
    "没能放进这个账号，笔记仍在这台设备上。{{reason}}。",
    "沒能放進這個帳號，筆記仍在這台裝置上。{{reason}}。",
    "That didn’t work, and the notes are still on this device. {{reason}}.",
  ],
  "sessionGuard.thisDevice": ["这台设备", "這台裝置", "This device"],
  "sessionGuard.keepNotesHint": [
    "这台设备上的笔记可以先存成文件。",
    "這台裝置上的筆記可以先存成檔案。",
    "The notes on this device can be saved as a file first.",
  ],
  "sessionGuard.ownerPassword": [
    "“{{account}}”的密码",
    "「{{account}}」的密碼",
    "Password of {{account}}",
  ],
  "sessionGuard.ownerPasswordWrong": ["密码不对。", "密碼不對。", "Wrong password."],
  "sessionGuard.ownerBusy": [
    "尝试的次数太多了。请等一分钟再试。",
    "嘗試的次數太多了。請等一分鐘再試。",
    "Too many attempts. Please wait a minute.",
  ],
  "sessionGuard.keepNotes": ["存成文件", "存成檔案", "Save as a file"],
  "sessionGuard.keepNotesFailed": [
    "没能把笔记存成文件。",
    "沒能把筆記存成檔案。",
    "The notes could not be saved as a file.",
  ],
  "sessionGuard.notesKept": [
    "已把 {{formattedCount}} 篇笔记存成文件，之后可以在设置里导入。",
    "已把 {{formattedCount}} 篇筆記存成檔案，之後可以在設定裡匯入。",
    {
      one: "{{formattedCount}} note was saved as a file, which the settings can import.",
      other: "{{formattedCount}} notes were saved as a file, which the settings can import.",
    },
  ],
  "sessionGuard.notesWithoutText": [
    "另有 {{formattedCount}} 篇没有存完整，因为这台设备上没有它们的全部正文。",
    "另有 {{formattedCount}} 篇沒有存完整，因為這台裝置上沒有它們的全部正文。",
    {
      one: "{{formattedCount}} more is not complete: this device doesn’t have its whole text.",
      other: "{{formattedCount}} more are not complete: this device doesn’t have their whole text.",
    },
  ],
  "sessionGuard.notesWithoutFiles": [
    "有 {{formattedCount}} 个图片或文件不在这台设备上，或者无法读取，没有存进去。",
    "有 {{formattedCount}} 個圖片或檔案不在這台裝置上，或者無法讀取，沒有存進去。",
    {
      one: "{{formattedCount}} picture or file is not in it: this device doesn’t have it, or can’t read it.",
      other:
        "{{formattedCount}} pictures or files are not in it: this device doesn’t have them, or can’t read them.",
    },
  ],
  "sessionGuard.useOriginal": ["换回原来的账号", "換回原來的帳號", "Back to the other account"],
  "sessionGuard.discard": ["放弃这些修改…", "放棄這些修改…", "Discard these edits…"],
  "sessionGuard.discardNotes": ["放弃这些笔记…", "放棄這些筆記…", "Discard these notes…"],
  "sessionGuard.discardNotesTitle": [
    "放弃这台设备上的笔记？",
    "要放棄這台裝置上的筆記嗎？",
    "Discard the notes of this device?",
  ],
  "sessionGuard.discardNotesConfirm": ["放弃笔记", "放棄筆記", "Discard notes"],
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
    "放弃后无法恢复。接着会下载“{{current}}”的笔记。",
    "放棄後無法復原。接著會下載「{{current}}」的筆記。",
    "This cannot be undone. The notes of {{current}} are downloaded next.",
  ],
  "sessionGuard.discardConfirm": ["放弃修改", "放棄修改", "Discard edits"],
  "sessionGuard.back": ["返回", "返回", "Back"],

  "subscription.accountSettings": ["账号设置", "帳號設定", "Account settings"],

  "sidebarUser.menuFor": ["{{name}}的账号菜单", "{{name}}的帳號選單", "Account menu of {{name}}"],
  "sidebarUser.noName": ["未命名账号", "未命名帳號", "Unnamed account"],
  "sidebarUser.guide": ["新手指南", "新手指南", "First steps"],
  "sidebarUser.downloadMac": ["下载 Mac 应用", "下載 Mac 應用程式", "Download the Mac app"],
  "sidebarUser.installMobile": ["添加到主屏幕", "加入主畫面", "Add to the home screen"],
  "sidebarUser.installDesktop": ["安装到这台电脑", "安裝到這台電腦", "Install on this computer"],
} as const satisfies TextTable
