import type { TextTable } from "../textRow.ts"

/** For each kind of failure a title and a text, once for browsers and once for the native shells. */
export const openDbFailedTexts = {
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
    "请腾出一些空间再重试。笔记都还在。",
    "請騰出一些空間再重試。筆記都還在。",
    "Free some space, then try again. Your notes are still here.",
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
} as const satisfies TextTable
