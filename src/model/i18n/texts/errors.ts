/*
 * Holds the messages for operations that fail or are refused. They cover repairing the outline,
 * titles and dates, types still in use, storage on the device, search, files and undo. Most say
 * what is wrong, and many add what the user can do next. Only a few have a slot for a value from
 * the caller.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The slot v0 appears in fileTooLarge, imageTooLarge and saveObject. The first two add no unit of
 * their own, so the value has to bring it: "20 MB" gives "Files may have at most 20 MB", while a
 * bare 20 would leave the size unclear. Some rows promise later behaviour: deviceFull says that
 * typing on after freeing space saves everything, and bodyNotCached that the text appears once
 * synced. Keep causes apart when choosing a key: emptyFile, invalidAsset and assetChecksum stand
 * for a file without content, an invalid one and one damaged on its way.
 */
export const errorsTexts = {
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
  "errors.databaseNotOpen": [
    "本机数据库还没有打开",
    "本機資料庫還沒有開啟",
    "The database on this device is not open",
  ],
  "errors.deviceFull": [
    "这台设备没有空间可写了。腾出一些空间后继续输入，就会全部保存。",
    "這台裝置沒有空間可寫了。騰出一些空間後繼續輸入，就會全部儲存。",
    "This device has no room left to write to. Free some space and go on typing, and everything is saved.",
  ],
  "errors.noteMissing": [
    "找不到这篇笔记，它可能已经被删除",
    "找不到這篇筆記，它可能已經被刪除",
    "That note isn’t here. It may have been deleted.",
  ],
  "errors.bodyNotCached": [
    "这篇笔记的正文还没有同步到这台设备，同步后会自动显示",
    "這篇筆記的正文還沒有同步到這台裝置，同步後會自動顯示",
    "This note’s text hasn’t reached this device yet. It appears here as soon as it has.",
  ],
  "errors.needOnline": [
    "需要联网并完成同步后才能进行",
    "需要連線並完成同步後才能進行",
    "This needs a connection and a finished sync",
  ],
  "errors.searchFailed": ["搜索失败", "搜尋失敗", "The search failed"],
  "errors.searchOffline": [
    "离线时无法搜索全文",
    "離線時無法搜尋全文",
    "Full-text search needs a connection",
  ],
  "errors.serverBusy": [
    "服务器繁忙，请稍后再试",
    "伺服器繁忙，請稍後再試",
    "The server is busy. Please try again in a moment",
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
  "errors.historyStale": [
    "内容已在别处改变，无法撤销",
    "內容已在別處改變，無法復原",
    "The note was changed elsewhere, so this can no longer be undone",
  ],
} as const satisfies TextTable
