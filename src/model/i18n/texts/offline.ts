/*
 * Tells the user that the browser cleared the local notes, that edits not yet uploaded are lost,
 * and how to make a repeat less likely.
 */
import type { TextTable } from "../textRow.ts"

export const offlineTexts = {
  "offline.localDbClearedTitle": [
    "浏览器清除了这台设备上的本地数据",
    "瀏覽器清除了這台裝置上的本機資料",
    "Your browser cleared the notes on this device",
  ],
  "offline.localDbClearedBody": [
    "笔记已从云端重新下载。当时还没上传的修改无法找回。",
    "筆記已從雲端重新下載。當時還沒上傳的修改無法找回。",
    "They were downloaded again from the cloud. Edits that had not been uploaded are lost.",
  ],
  "offline.localDbClearedTipWeb": [
    "把应用安装到桌面，浏览器就不容易再清除它的数据。",
    "把應用程式安裝到桌面，瀏覽器就不容易再清除它的資料。",
    "Install the app to make this less likely to happen again.",
  ],
} as const satisfies TextTable
