/*
 * Tells the reader where their edits are, from the first download to a change the server refuses.
 * The status texts follow an edit from local saving to upload and name what can stop it; the
 * pending texts list refused changes with a reason for each. Further groups cover the waiting
 * screen of a large download, local data that was cleared or repaired, the limits of working
 * offline, and the outcome of conflicts with other devices. Throughout, the wording separates what
 * is saved on this device from what has reached the cloud.
 */
import { limits } from "../../limits.ts"
import type { TextTable } from "../languages.ts"

/**
 * Most status details come in pairs, where the key ending in Count adds the number of changes.
 * Only detailSaveFailed and detailCannotSave say that edits are not on the device; the first asks
 * to keep the page open, the second to copy the text before reloading. The resync row adds its own
 * percent sign, so 40 gives "Resyncing, 40%". The length in name_too_long comes from limits.name
 * and is fixed when the module loads, unlike the {{…}} slots filled later; the 30 days of offline
 * trust are typed out in each language. Refusals without a row of their own fit
 * pending.reason.other, which shows {{v0}}.
 */
export const syncTexts = {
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
    "{{formattedCount}} 项待上传",
    "{{formattedCount}} 項待上傳",
    "{{formattedCount}} to upload",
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
    "还有 {{formattedCount}} 个文件要上传",
    "還有 {{formattedCount}} 個檔案要上傳",
    { one: "{{formattedCount}} file to upload", other: "{{formattedCount}} files to upload" },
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

  "pending.title": ["待处理的更改", "待處理的變更", "Pending changes"],
  "pending.description": [
    "服务器没有接受这些更改。写下的内容留在这里，可以复制出来再用。",
    "伺服器沒有接受這些變更。寫下的內容留在這裡，可以複製出來再用。",
    "The server did not accept these changes. What you wrote is kept here, so you can copy it and use it again.",
  ],
  "pending.empty": ["没有待处理的更改", "沒有待處理的變更", "Nothing is waiting here"],
  "pending.exportAll": ["全部导出", "全部匯出", "Export all"],
  "pending.discardAll": ["全部丢弃", "全部捨棄", "Discard all"],
  "pending.open": ["打开笔记", "開啟筆記", "Open note"],
  "pending.copy": ["复制内容", "複製內容", "Copy text"],
  "pending.discard": ["丢弃", "捨棄", "Discard"],
  "pending.cancel": ["取消", "取消", "Cancel"],
  "pending.confirmTitle": [
    "丢弃 {{count}} 项更改？",
    "捨棄 {{count}} 項變更？",
    { one: "Discard {{count}} change?", other: "Discard {{count}} changes?" },
  ],
  "pending.confirmDescription": [
    "其中写下的内容会一起消失，无法找回。",
    "其中寫下的內容會一起消失，無法找回。",
    "What was written in them goes too and can’t be brought back.",
  ],
  "pending.what.create": ["新建《{{v0}}》", "新增《{{v0}}》", "Create “{{v0}}”"],
  "pending.what.rename": [
    "把《{{v0}}》改名为《{{v1}}》",
    "把《{{v0}}》改名為《{{v1}}》",
    "Rename “{{v0}}” to “{{v1}}”",
  ],
  "pending.what.trash": [
    "把《{{v0}}》移入或移出回收站",
    "把《{{v0}}》移入或移出垃圾桶",
    "Move “{{v0}}” to or from the trash",
  ],
  "pending.what.object": [
    "修改《{{v0}}》的信息",
    "修改《{{v0}}》的資訊",
    "Change the details of “{{v0}}”",
  ],
  "pending.what.block": [
    "修改《{{v0}}》中的一块内容",
    "修改《{{v0}}》中的一個區塊",
    "Edit a block in “{{v0}}”",
  ],
  "pending.what.atomic": [
    "一次包含 {{count}} 处改动的操作",
    "一次包含 {{count}} 處變動的操作",
    { one: "An action with {{count}} change", other: "An action with {{count}} changes" },
  ],
  "pending.what.other": [
    "修改设置或其他数据",
    "修改設定或其他資料",
    "Change a setting or other data",
  ],
  "pending.reason.name_conflict": [
    "这个标题已被别的笔记使用",
    "這個標題已被別的筆記使用",
    "Another note has this title",
  ],
  "pending.reason.edited_elsewhere": [
    "同一处刚在其他设备上改过",
    "同一處剛在其他裝置上改過",
    "Another device had just changed the same thing",
  ],
  "pending.reason.invalid_parent": [
    "上一级内容已经不在了",
    "上一層內容已經不在了",
    "The block above it is gone",
  ],
  "pending.reason.cycle": [
    "这样移动会让内容互相包含",
    "這樣移動會讓內容互相包含",
    "It would have put blocks inside each other",
  ],
  "pending.reason.object_not_found": ["笔记已经删除", "筆記已經刪除", "The note has been deleted"],
  "pending.reason.block_not_found": [
    "这块内容已经删除",
    "這個區塊已經刪除",
    "The block has been deleted",
  ],
  "pending.reason.not_found": [
    "要修改的内容已经不在了",
    "要修改的內容已經不在了",
    "What it was meant for is gone",
  ],
  "pending.reason.forbidden_space": [
    "它属于另一个账号",
    "它屬於另一個帳號",
    "It belongs to another account",
  ],
  "pending.reason.forbidden": [
    "不允许这样修改",
    "不允許這樣修改",
    "This kind of change isn’t allowed",
  ],
  "pending.reason.too_large": ["一次改动太多", "一次改動太多", "Too much at once"],
  "pending.reason.name_too_long": [
    `名称超过 ${limits.name} 个字`,
    `名稱超過 ${limits.name} 個字`,
    `A name has more than ${limits.name} characters`,
  ],
  "pending.reason.server_error": ["服务器出错了", "伺服器出錯了", "The server ran into a fault"],
  "pending.reason.other": ["没有被接受（{{v0}}）", "沒有被接受（{{v0}}）", "Not accepted ({{v0}})"],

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

  "offline.localDbClearedTitle": [
    "浏览器清除了这台设备上的本地数据",
    "瀏覽器清除了這台裝置上的本機資料",
    "Your browser cleared the notes on this device",
  ],
  "offline.localDbClearedBody": [
    "笔记已从云端重新下载。当时还没上传的修改可能已经丢失。",
    "筆記已從雲端重新下載。當時還沒上傳的修改可能已經遺失。",
    "They were downloaded again from the cloud. Edits that had not been uploaded may be missing.",
  ],
  "offline.localDbClearedTipWeb": [
    "把应用安装到桌面，浏览器就不容易再清除它的数据。",
    "把應用程式安裝到桌面，瀏覽器就不容易再清除它的資料。",
    "Install the app to make this less likely to happen again.",
  ],

  "offline.restoredTitle": [
    "这台设备上的笔记已经修复",
    "這台裝置上的筆記已經修復",
    "Your notes on this device were repaired",
  ],
  "offline.restoredBody": [
    "存放笔记的文件损坏了。还能读出的内容都保留了，包括没上传的修改；其余的会从云端补齐。",
    "存放筆記的檔案損壞了。還能讀出的內容都保留了，包括沒上傳的修改；其餘的會從雲端補齊。",
    "Their file was damaged. All that could still be read was kept, also edits that had not been uploaded. The rest comes from the cloud.",
  ],

  "offlineLimits.trustExpiredTitle": [
    "需要联网确认一次账号",
    "需要連線確認一次帳號",
    "Connect once to confirm your account",
  ],
  "offlineLimits.trustExpiredHint": [
    "这台设备已经超过 30 天没有确认过登录。笔记都还在，连上网络就能打开。",
    "這台裝置已經超過 30 天沒有確認過登入。筆記都還在，連上網路就能開啟。",
    "This device has not confirmed your sign-in for over 30 days. Your notes are still here and open as soon as you are online.",
  ],
  "offlineLimits.uncachedMark": [
    "这台设备上还没有这篇笔记，联网后才能打开",
    "這台裝置上還沒有這篇筆記，連線後才能開啟",
    "Not on this device yet; opens once you are online",
  ],
  "offlineLimits.uncachedNotice": [
    "这篇笔记还没有下载到这台设备，连上网络后会显示。",
    "這篇筆記還沒有下載到這台裝置，連上網路後會顯示。",
    "This note has not reached this device yet. It appears as soon as you are online.",
  ],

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
    "标题已被占用，已改名为“{{v0}}”",
    "標題已被使用，已改名為「{{v0}}」",
    "The title was already taken, so the note is now called “{{v0}}”.",
  ],
  "cloud.loadingBody": ["正在打开笔记…", "正在開啟筆記…", "Opening the note…"],
} as const satisfies TextTable
