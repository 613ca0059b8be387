/*
 * Holds the wording for the states of saving and syncing, from everything synced to a local
 * database that can't be opened. Each row gives the same message in Simplified Chinese,
 * Traditional Chinese and English, in that order. Most states pair a short name with a longer
 * detail, and several have a second variant that states how many changes are waiting. Further rows
 * cover the last sync time, file uploads and changes that were not accepted. The table only holds
 * data: values go into the double-brace placeholders when a text is shown.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The order inside a row carries the language, so swapping two entries shows the wrong one.
 * English uses a one/other pair where the sentence changes with the number: 1 gives "Uploading 1
 * change", 3 gives "Uploading 3 changes". The Count variants need a number, the plain ones work
 * without it. The percent sign is part of nameResyncing, so v0 is the bare number: 40 gives
 * "Resyncing, 40%". Many details promise that changes are saved on this device; detailSaveFailed
 * and detailCannotSave say the opposite and must stay distinct. The separator carries its own
 * spacing: the English one ends in a space, the Chinese ones don't.
 */
export const syncStatusTexts = {
  "syncStatus.nameSynced": ["已同步", "已同步", "Synced"],
  "syncStatus.detailSynced": [
    "所有修改都已保存并同步。",
    "所有修改都已儲存並同步。",
    "Everything is saved and synced.",
  ],
  "syncStatus.nameSaving": ["正在保存", "正在儲存", "Saving"],
  "syncStatus.detailSaving": [
    "正在把修改写入这台设备。",
    "正在把修改寫入這台裝置。",
    "Writing your changes to this device.",
  ],
  "syncStatus.nameSyncing": ["正在同步", "正在同步", "Syncing"],
  "syncStatus.detailSyncing": [
    "正在获取其他设备上的修改。",
    "正在取得其他裝置上的修改。",
    "Fetching changes from your other devices.",
  ],
  "syncStatus.nameUploading": ["正在上传", "正在上傳", "Uploading"],
  "syncStatus.nameUploadingCount": [
    "正在上传 {{formattedCount}} 项修改",
    "正在上傳 {{formattedCount}} 項修改",
    { one: "Uploading {{formattedCount}} change", other: "Uploading {{formattedCount}} changes" },
  ],
  "syncStatus.detailUploading": [
    "正在把修改上传到云端。",
    "正在把修改上傳到雲端。",
    "Sending your changes to the cloud.",
  ],
  "syncStatus.detailUploadingCount": [
    "{{formattedCount}} 项修改已保存在这台设备上，正在上传到云端。",
    "{{formattedCount}} 項修改已儲存在這台裝置上，正在上傳到雲端。",
    {
      one: "{{formattedCount}} change is saved on this device and on its way to the cloud.",
      other: "{{formattedCount}} changes are saved on this device and on their way to the cloud.",
    },
  ],
  "syncStatus.nameResyncing": [
    "正在重新同步 {{v0}}%",
    "正在重新同步 {{v0}}%",
    "Resyncing, {{v0}}%",
  ],
  "syncStatus.detailResyncing": [
    "正在下载大量内容，期间可以继续使用。",
    "正在下載大量內容，期間可以繼續使用。",
    "A large download is running. You can keep working.",
  ],
  "syncStatus.nameOffline": ["离线", "離線", "Offline"],
  "syncStatus.offlinePending": [
    "离线，{{formattedCount}} 项待上传",
    "離線，{{formattedCount}} 項待上傳",
    "Offline, {{formattedCount}} to upload",
  ],
  "syncStatus.detailOffline": [
    "修改会保存在这台设备上，联网后自动同步。",
    "修改會儲存在這台裝置上，連線後自動同步。",
    "Changes are kept on this device and sync once you are back online.",
  ],
  "syncStatus.detailOfflineCount": [
    "{{formattedCount}} 项修改已保存在这台设备上，联网后自动上传。",
    "{{formattedCount}} 項修改已儲存在這台裝置上，連線後自動上傳。",
    {
      one: "{{formattedCount}} change is saved on this device and uploads once you are back online.",
      other:
        "{{formattedCount}} changes are saved on this device and upload once you are back online.",
    },
  ],
  "syncStatus.nameUploadFailed": ["上传失败", "上傳失敗", "Upload failed"],
  "syncStatus.detailUploadFailed": [
    "修改已保存在这台设备上，稍后会自动重试。",
    "修改已儲存在這台裝置上，稍後會自動重試。",
    "Your changes are saved on this device. The upload will be tried again.",
  ],
  "syncStatus.detailUploadFailedCount": [
    "{{formattedCount}} 项修改还没有上传。它们已保存在这台设备上，稍后会自动重试。",
    "{{formattedCount}} 項修改還沒有上傳。它們已儲存在這台裝置上，稍後會自動重試。",
    {
      one: "{{formattedCount}} change has not been uploaded. It is saved on this device and will be tried again.",
      other:
        "{{formattedCount}} changes have not been uploaded. They are saved on this device and will be tried again.",
    },
  ],
  "syncStatus.nameAbnormal": ["同步卡住了", "同步卡住了", "Sync is stuck"],
  "syncStatus.detailAbnormal": [
    "上传一直没有成功，仍在重试。修改都保存在这台设备上。",
    "上傳一直沒有成功，仍在重試。修改都儲存在這台裝置上。",
    "Uploads keep failing and are still being tried. Your changes are saved on this device.",
  ],
  "syncStatus.detailAbnormalCount": [
    "{{formattedCount}} 项修改一直没能上传，仍在重试。它们都保存在这台设备上。",
    "{{formattedCount}} 項修改一直沒能上傳，仍在重試。它們都儲存在這台裝置上。",
    {
      one: "{{formattedCount}} change keeps failing to upload and is still being tried. It is saved on this device.",
      other:
        "{{formattedCount}} changes keep failing to upload and are still being tried. They are saved on this device.",
    },
  ],
  "syncStatus.nameExpired": ["登录已过期", "登入已過期", "Signed out"],
  "syncStatus.detailExpired": [
    "重新登录后会继续同步。修改都保存在这台设备上。",
    "重新登入後會繼續同步。修改都儲存在這台裝置上。",
    "Sign in again to go on syncing. Your changes are saved on this device.",
  ],
  "syncStatus.detailExpiredCount": [
    "{{formattedCount}} 项修改已保存在这台设备上，重新登录后会上传。",
    "{{formattedCount}} 項修改已儲存在這台裝置上，重新登入後會上傳。",
    {
      one: "{{formattedCount}} change is saved on this device and uploads once you sign in again.",
      other:
        "{{formattedCount}} changes are saved on this device and upload once you sign in again.",
    },
  ],
  "syncStatus.nameSaveFailed": ["保存失败", "儲存失敗", "Not saved"],
  "syncStatus.detailSaveFailed": [
    "最近的修改还没有写入这台设备，请先不要关闭页面。",
    "最近的修改還沒有寫入這台裝置，請先不要關閉頁面。",
    "Your latest changes are not on this device yet. Please keep this page open.",
  ],
  "syncStatus.nameCannotSave": ["无法保存", "無法儲存", "Cannot save"],
  "syncStatus.detailCannotSave": [
    "本机数据库无法打开，现在输入的内容不会保存。请先复制要保留的文字，再重新加载页面。",
    "本機資料庫無法開啟，現在輸入的內容不會儲存。請先複製要保留的文字，再重新載入頁面。",
    "The database on this device could not be opened, so what you type now is not kept. Copy what you need, then reload the page.",
  ],
  "syncStatus.lastSynced": ["上次同步 {{v0}}", "上次同步 {{v0}}", "Last synced {{v0}}"],
  "syncStatus.filesActive": [
    "{{formattedCount}} 个文件正在上传",
    "{{formattedCount}} 個檔案正在上傳",
    { one: "{{formattedCount}} file uploading", other: "{{formattedCount}} files uploading" },
  ],
  "syncStatus.filesFailed": [
    "{{formattedCount}} 个文件上传失败",
    "{{formattedCount}} 個檔案上傳失敗",
    { one: "{{formattedCount}} file failed", other: "{{formattedCount}} files failed" },
  ],
  "syncStatus.separator": ["，", "，", ", "],
  "syncStatus.rejected": [
    "{{formattedCount}} 项修改没有被接受",
    "{{formattedCount}} 項修改沒有被接受",
    {
      one: "{{formattedCount}} change was not accepted",
      other: "{{formattedCount}} changes were not accepted",
    },
  ],
  "syncStatus.toPending": ["查看", "查看", "Review"],
  "syncStatus.rejectedElsewhere": [
    "{{formattedCount}} 项修改没有被接受，请在电脑上处理。",
    "{{formattedCount}} 項修改沒有被接受，請在電腦上處理。",
    {
      one: "{{formattedCount}} change was not accepted. Review it on a computer.",
      other: "{{formattedCount}} changes were not accepted. Review them on a computer.",
    },
  ],
} as const satisfies TextTable
