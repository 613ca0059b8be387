/*
 * Gathers the texts for when something goes wrong: failed operations, a local database that does
 * not open, a crashed page, a note that was not stored, and running without a database. The groups
 * differ in how much still works, from one refused action to a session in which nothing is saved.
 * Many rows therefore tell the user whether their notes are still there, and such statements have
 * to match what the code has really done. Texts for opening the database are chosen by the kind of
 * failure and by whether a browser or an app is running.
 */
import type { TextTable } from "../languages.ts"

/**
 * A key under openDbFailed joins a kind and a part: busy with bodyApp asks to close other windows,
 * busy with body to close other tabs. A new kind needs all four parts, even where the titles
 * agree, as for timeout. In memoryNote.styles each language holds a list, not a string, and its
 * order is fixed: bold, italic, code, link. The row memoryNote.state lacks a subject, so a name
 * has to precede it, and openDbFailed.copyFailed ends in a colon for the address to follow. Leave
 * the nginx directive in errors.proxyLimit untranslated; its 0 turns the size check off.
 */
export const failuresTexts = {
  "errors.repairInvalidParent": [
    "大纲结构无法修复：有内容的上级不正确",
    "大綱結構無法修復：有內容的上層不正確",
    "The outline could not be repaired: a block has an impossible parent",
  ],
  "errors.repairChangesContent": [
    "大纲已经变化，没有修复",
    "大綱已經變化，沒有修復",
    "The outline has changed meanwhile, so it was not repaired",
  ],
  "errors.emptyTitle": ["标题不能为空", "標題不能為空", "The title must not be empty"],
  "errors.ambiguousAlias": [
    "这个名字属于多个笔记，请选择其中一个",
    "這個名字屬於多個筆記，請選擇其中一個",
    "Several notes share this name; choose one of them",
  ],
  "errors.notDay": ["这不是一个日期", "這不是一個日期", "This is not a date"],
  "errors.notPeriod": ["这不是一个时间段", "這不是一個時間段", "This is not a period"],
  "errors.classInUse": [
    "这个类型还有笔记在使用",
    "這個類型還有筆記在使用",
    "This type is still used by notes",
  ],
  "errors.classUsedByDatabase": [
    "这个类型还有数据库在使用",
    "這個類型還有資料庫在使用",
    "This type is still used by a database",
  ],
  "errors.insertTarget": [
    "找不到插入的位置",
    "找不到插入的位置",
    "The place to insert at could not be found",
  ],
  "errors.textTooLong": [
    "文字太长，一块内容放不下。请分成几块，或者作为文件添加。",
    "文字太長，一個區塊放不下。請分成幾個區塊，或者作為檔案加入。",
    "This is too much text for one block. Divide it, or add it as a file.",
  ],
  "errors.databaseNotOpen": [
    "本机数据库还没有打开",
    "本機資料庫還沒有開啟",
    "The database on this device is not open",
  ],
  "errors.notesBeingRead": [
    "笔记还在读取，请稍后再试",
    "筆記還在讀取，請稍後再試",
    "Your notes are still being read. Try again in a moment.",
  ],
  "errors.deviceFull": [
    "这台设备没有空间可写了。腾出一些空间后继续输入，就会全部保存。",
    "這台裝置沒有空間可寫了。騰出一些空間後繼續輸入，就會全部儲存。",
    "This device has no room left to write to. Free some space and go on typing, and everything is saved.",
  ],
  "errors.storageCleared": [
    "浏览器删除了这个网站存下的文件。请重新加载页面，之后写的内容都会保留。",
    "瀏覽器刪除了這個網站存下的檔案。請重新載入頁面，之後寫的內容都會保留。",
    "The browser has deleted the files of this site. Reload the page: what you have written since is kept.",
  ],
  "errors.storageDamaged": [
    "这台设备上的笔记文件损坏了。请重新加载页面来修复，你写的内容都会保留。",
    "這台裝置上的筆記檔案損壞了。請重新載入頁面來修復，你寫的內容都會保留。",
    "The file with your notes on this device is damaged. Reload the page to repair it: what you write is kept.",
  ],
  "errors.noteMissing": [
    "找不到这篇笔记，它可能已经被删除",
    "找不到這篇筆記，它可能已經被刪除",
    "That note isn’t here. It may have been deleted.",
  ],
  "errors.bodyNotCached": [
    "这篇笔记的正文还没有同步到这台设备，正在获取，到了会自动显示。",
    "這篇筆記的正文還沒有同步到這台裝置，正在取得，到了會自動顯示。",
    "This note’s text isn’t on this device yet. It is being fetched and appears here by itself.",
  ],
  "errors.needOnline": [
    "需要联网并完成同步后才能进行",
    "需要連線並完成同步後才能進行",
    "This needs a connection and a finished sync",
  ],
  "errors.searchFailed": ["搜索失败", "搜尋失敗", "The search failed"],
  "errors.searchUnanswered": [
    "服务器没有响应，暂时只搜索了本设备",
    "伺服器沒有回應，暫時只搜尋了本裝置",
    "The server isn’t answering. So far, only this device was searched",
  ],
  "errors.searchOffline": [
    "离线时无法搜索所有正文",
    "離線時無法搜尋所有內文",
    "Not all texts can be searched without a connection",
  ],
  "errors.serverBusy": [
    "服务器繁忙，请稍后再试",
    "伺服器繁忙，請稍後再試",
    "The server is busy. Please try again in a moment",
  ],
  "errors.proxyLimit": [
    "服务器前面的代理不放行这么大的数据。管理服务器的人需要调高它的上限，在 nginx 里是：client_max_body_size 0;",
    "伺服器前面的代理不放行這麼大的資料。管理伺服器的人需要調高它的上限，在 nginx 裡是：client_max_body_size 0;",
    "The proxy before the server refuses data of this size. Whoever runs the server has to raise its limit; in nginx: client_max_body_size 0;",
  ],
  "errors.assetNotInCloud": [
    "这个文件还没有上传完成",
    "這個檔案還沒有上傳完成",
    "This file has not been uploaded yet",
  ],
  "errors.assetChecksum": ["文件校验失败", "檔案校驗失敗", "The file arrived damaged"],
  "errors.imageFormat": [
    "不支持这种图片格式",
    "不支援這種圖片格式",
    "This image format is not supported",
  ],
  "errors.diagramFile": [
    "这个文件里没有可读取的图示",
    "這個檔案裡沒有可讀取的圖示",
    "This file holds no readable diagram",
  ],
  "errors.emptyFile": ["文件是空的", "檔案是空的", "The file is empty"],
  "errors.fileTooLarge": [
    "文件不能超过 {{v0}}",
    "檔案不能超過 {{v0}}",
    "Files may have at most {{v0}}",
  ],
  "errors.imageTooLarge": [
    "图片不能超过 {{v0}}",
    "圖片不能超過 {{v0}}",
    "Images may have at most {{v0}}",
  ],
  "errors.invalidAsset": ["文件无效", "檔案無效", "The file is not valid"],
  "errors.saveObject": ["保存失败：{{v0}}", "儲存失敗：{{v0}}", "Could not save: {{v0}}"],
  "errors.waitSaved": [
    "请等保存完成后再试",
    "請等儲存完成後再試",
    "Please wait until everything is saved",
  ],
  "errors.notQwdExport": [
    "这不是可识别的导出文件",
    "這不是可辨識的匯出檔",
    "This is not a known export file",
  ],

  // For each kind of failure a title and a text, once for browsers and once for the native shells.
  "openDbFailed.unsupported.title": [
    "这个浏览器无法保存笔记",
    "這個瀏覽器無法儲存筆記",
    "This browser can’t store your notes",
  ],
  "openDbFailed.unsupported.body": [
    "请更新浏览器，或换用最新版的 Chrome、Edge、Firefox 或 Safari。",
    "請更新瀏覽器，或改用最新版的 Chrome、Edge、Firefox 或 Safari。",
    "Update it, or use a current version of Chrome, Edge, Firefox or Safari.",
  ],
  "openDbFailed.unsupported.titleApp": [
    "这台设备的系统太旧",
    "這台裝置的系統太舊",
    "This device’s system is too old",
  ],
  "openDbFailed.unsupported.bodyApp": [
    "请更新系统后再打开应用。云端的笔记不受影响。",
    "請更新系統後再開啟應用程式。雲端的筆記不受影響。",
    "Update the system and open the app again. Your notes in the cloud are not affected.",
  ],
  "openDbFailed.storageFull.title": [
    "设备的存储空间满了",
    "裝置的儲存空間滿了",
    "This device is out of space",
  ],
  "openDbFailed.storageFull.body": [
    "请腾出一些空间再重试。如果空间足够，请重启浏览器。笔记都还在。",
    "請騰出一些空間再重試。如果空間足夠，請重新啟動瀏覽器。筆記都還在。",
    "Free some space, then try again. If there is room already, restart the browser. Your notes are still here.",
  ],
  "openDbFailed.storageFull.titleApp": [
    "设备的存储空间满了",
    "裝置的儲存空間滿了",
    "This device is out of space",
  ],
  "openDbFailed.storageFull.bodyApp": [
    "请腾出一些空间再重试。笔记都还在。",
    "請騰出一些空間再重試。筆記都還在。",
    "Free some space, then try again. Your notes are still here.",
  ],
  "openDbFailed.storageBlocked.title": [
    "浏览器不允许保存数据",
    "瀏覽器不允許儲存資料",
    "The browser does not allow storage",
  ],
  "openDbFailed.storageBlocked.body": [
    "请在浏览器设置里允许此网站保存数据，或关闭无痕模式，然后重试。",
    "請在瀏覽器設定裡允許此網站儲存資料，或關閉無痕模式，然後重試。",
    "Allow this site to store data in the browser’s settings, or leave private browsing, then try again.",
  ],
  "openDbFailed.storageBlocked.titleApp": [
    "无法读取本地数据",
    "無法讀取本機資料",
    "The notes on this device can’t be read",
  ],
  "openDbFailed.storageBlocked.bodyApp": [
    "请完全关闭应用，再重新打开。",
    "請完全關閉應用程式，再重新開啟。",
    "Close the app completely and open it again.",
  ],
  "openDbFailed.busy.title": [
    "笔记正在另一个标签页里使用",
    "筆記正在另一個分頁裡使用",
    "Your notes are in use in another tab",
  ],
  "openDbFailed.busy.body": [
    "请关闭其他打开着 morvi-os 的标签页，然后重试。",
    "請關閉其他開著 morvi-os 的分頁，然後重試。",
    "Close the other tabs that have morvi-os open, then try again.",
  ],
  "openDbFailed.busy.titleApp": [
    "笔记正在另一个窗口里使用",
    "筆記正在另一個視窗裡使用",
    "Your notes are in use in another window",
  ],
  "openDbFailed.busy.bodyApp": [
    "请关闭其他窗口，然后重试。",
    "請關閉其他視窗，然後重試。",
    "Close the other windows, then try again.",
  ],
  "openDbFailed.background.title": [
    "打开时页面转到了后台",
    "開啟時頁面轉到了背景",
    "The page went to the background while opening",
  ],
  "openDbFailed.background.body": [
    "笔记都还在。重试后请让页面停留片刻。",
    "筆記都還在。重試後請讓頁面停留片刻。",
    "Your notes are still here. Try again and keep the page in view for a moment.",
  ],
  "openDbFailed.background.titleApp": [
    "打开时应用转到了后台",
    "開啟時應用程式轉到了背景",
    "The app went to the background while opening",
  ],
  "openDbFailed.background.bodyApp": [
    "笔记都还在。重试后请让应用停留片刻。",
    "筆記都還在。重試後請讓應用程式停留片刻。",
    "Your notes are still here. Try again and keep the app in view for a moment.",
  ],
  "openDbFailed.timeout.title": [
    "打开笔记用的时间太长",
    "開啟筆記用的時間太長",
    "Opening your notes took too long",
  ],
  "openDbFailed.timeout.body": [
    "笔记都还在。请重试；如果还是不行，请重启浏览器。",
    "筆記都還在。請重試；如果還是不行，請重新啟動瀏覽器。",
    "Your notes are still here. Try again; if that does not help, restart the browser.",
  ],
  "openDbFailed.timeout.titleApp": [
    "打开笔记用的时间太长",
    "開啟筆記用的時間太長",
    "Opening your notes took too long",
  ],
  "openDbFailed.timeout.bodyApp": [
    "笔记都还在。请重试；如果还是不行，请重启应用。",
    "筆記都還在。請重試；如果還是不行，請重新啟動應用程式。",
    "Your notes are still here. Try again; if that does not help, restart the app.",
  ],
  "openDbFailed.other.title": ["没能打开笔记", "沒能開啟筆記", "Your notes could not be opened"],
  "openDbFailed.other.body": [
    "请重试；如果还是不行，请重启浏览器。已经同步的笔记在云端是安全的。",
    "請重試；如果還是不行，請重新啟動瀏覽器。已經同步的筆記在雲端是安全的。",
    "Try again; if that does not help, restart the browser. What was synced is safe in the cloud.",
  ],
  "openDbFailed.other.titleApp": ["没能打开笔记", "沒能開啟筆記", "Your notes could not be opened"],
  "openDbFailed.other.bodyApp": [
    "请重试；如果还是不行，请重启应用。已经同步的笔记在云端是安全的。",
    "請重試；如果還是不行，請重新啟動應用程式。已經同步的筆記在雲端是安全的。",
    "Try again; if that does not help, restart the app. What was synced is safe in the cloud.",
  ],
  "openDbFailed.desktopHint": [
    "桌面应用不受浏览器存储的限制。",
    "桌面應用程式不受瀏覽器儲存的限制。",
    "The desktop app does not depend on the browser’s storage.",
  ],
  "openDbFailed.downloadMac": ["下载 Mac 版", "下載 Mac 版", "Download for Mac"],
  "openDbFailed.details": ["技术信息", "技術資訊", "Technical details"],
  "openDbFailed.timedOut": ["超时", "逾時", "timed out"],
  "openDbFailed.yes": ["有", "有", "yes"],
  "openDbFailed.no": ["没有", "沒有", "no"],
  "openDbFailed.retry": ["重试", "重試", "Try again"],
  "openDbFailed.copyUrl": ["复制网址", "複製網址", "Copy address"],
  "openDbFailed.copied": ["已复制", "已複製", "Copied"],
  "openDbFailed.copyFailed": [
    "没能复制。网址在这里：",
    "沒能複製。網址在這裡：",
    "Couldn’t copy it. Here is the address:",
  ],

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

  "shellCreate.notSaved": [
    "笔记没能存到这台设备上，请再试一次",
    "筆記沒能存到這部裝置上，請再試一次",
    "The note could not be saved on this device. Please try again.",
  ],

  "memoryNote.state": [
    "正在没有数据库的情况下运行",
    "正在沒有資料庫的情況下執行",
    "is running without its database",
  ],
  "memoryNote.notSaved": [
    "在这里写的内容不会保存，关闭页面前请先复制到别处",
    "在這裡寫的內容不會儲存，關閉頁面前請先複製到別處",
    "What you write here is not saved. Copy it elsewhere before you close the page.",
  ],
  "memoryNote.safe": [
    "以前保存的笔记没有受到影响",
    "以前儲存的筆記沒有受到影響",
    "The notes that you saved before are untouched",
  ],
  "memoryNote.reload": [
    "重新加载页面，再试一次",
    "重新載入頁面，再試一次",
    "Reload the page to try again",
  ],
  "memoryNote.ifAgain": ["如果还是这样：", "如果還是這樣：", "If it happens again:"],
  "memoryNote.space": [
    "关闭其他标签页，并检查磁盘空间",
    "關閉其他分頁，並檢查磁碟空間",
    "Close other tabs and check the free disk space",
  ],
  /** Each word is shown in the style that it names. */
  "memoryNote.styles": [
    ["粗体", "斜体", "代码", "链接"],
    ["粗體", "斜體", "程式碼", "連結"],
    ["bold", "italic", "code", "link"],
  ],
  "memoryNote.folded": [
    "折叠起来的内容，点一下就能展开",
    "摺疊起來的內容，點一下就能展開",
    "Folded lines open with a click",
  ],
  "memoryNote.first": ["第一行", "第一行", "One line"],
  "memoryNote.second": ["第二行", "第二行", "Another line"],
  "memoryNote.long": [
    "一段文字可以写得很长，写到行末会自动换行，不需要自己断开。",
    "一段文字可以寫得很長，寫到行末會自動換行，不需要自己斷開。",
    "A paragraph can be as long as you like; it wraps at the end of the line by itself.",
  ],
  "memoryNote.break": [
    "想在段落里另起一行时，按 Shift+Enter。",
    "想在段落裡另起一行時，按 Shift+Enter。",
    "To begin a new line within it, press Shift+Enter.",
  ],
} as const satisfies TextTable
