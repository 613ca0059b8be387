import type { TextTable } from "../languages.ts"

export const historyTexts = {
  "history.undoneElsewhere": [
    "已撤销《{{title}}》中的修改",
    "已復原《{{title}}》中的修改",
    "Undid a change in “{{title}}”",
  ],
  "history.redoneElsewhere": [
    "已重做《{{title}}》中的修改",
    "已重做《{{title}}》中的修改",
    "Redid a change in “{{title}}”",
  ],
  "history.undoIsElsewhere": [
    "再往前的一步在《{{title}}》中，再按一次就会撤销",
    "再往前的一步在《{{title}}》中，再按一次就會復原",
    "The step before it is in “{{title}}”. Press again to undo it.",
  ],
  "history.redoIsElsewhere": [
    "接下来的一步在《{{title}}》中，再按一次就会重做",
    "接下來的一步在《{{title}}》中，再按一次就會重做",
    "The next step is in “{{title}}”. Press again to redo it.",
  ],
  "history.menu": ["历史版本", "歷史版本", "Version history"],
  "history.title": ["历史版本", "歷史版本", "Version history"],
  "history.points": ["各个时间的版本", "各個時間的版本", "Versions by time"],
  "history.loading": ["正在读取…", "正在讀取…", "Loading…"],
  "history.empty": [
    "最近 {{v0}} 天没有改动",
    "最近 {{v0}} 天沒有變動",
    "Nothing has changed in the last {{v0}} days",
  ],
  "history.now": ["现在", "現在", "Now"],
  "history.pick": [
    "在列表里选一个时间，看看笔记当时的样子。最近 {{v0}} 天的每个版本都留着。",
    "在清單裡選一個時間，看看筆記當時的樣子。最近 {{v0}} 天的每個版本都留著。",
    "Pick a time in the list to see the note as it was. Every version of the last {{v0}} days is kept.",
  ],
  "history.onlyNow": [
    "还没有更早的版本。最近 {{v0}} 天的每个版本都会留着。",
    "還沒有更早的版本。最近 {{v0}} 天的每個版本都會留著。",
    "There is no earlier version yet. Every version of the last {{v0}} days is kept.",
  ],
  "history.emptyNote": ["当时还没有内容", "當時還沒有內容", "There was nothing in it yet"],
  "history.legend": [
    "标出的内容和现在不同",
    "標出的內容和現在不同",
    "What is marked differs from now",
  ],
  "history.restore": ["恢复到这个版本", "復原到這個版本", "Restore this version"],
  "history.confirm": [
    "笔记会在所有设备上回到这个版本。现在的内容仍可从历史中找回。",
    "筆記會在所有裝置上回到這個版本。現在的內容仍可從歷史中找回。",
    "The note goes back to this version on all devices. What it says now stays in its history.",
  ],
  "history.gone": [
    "这个版本里没有的 {{count}} 行会离开笔记，别处也没有：",
    "這個版本裡沒有的 {{count}} 行會離開筆記，別處也沒有：",
    {
      one: "{{count}} line isn’t in this version and would go. It stands nowhere else:",
      other: "{{count}} lines aren’t in this version and would go. They stand nowhere else:",
    },
  ],
  "history.cancel": ["取消", "取消", "Cancel"],
  "history.restored": [
    "已恢复到 {{v0}} 的版本",
    "已復原到 {{v0}} 的版本",
    "Restored the version of {{v0}}",
  ],
  "history.titleKept": [
    "原来的标题已被别的笔记使用，所以标题没有改",
    "原來的標題已被別的筆記使用，所以標題沒有改",
    "Another note has the old title by now, so the title stayed as it is",
  ],
  "history.kindImport": ["导入", "匯入", "Imported"],
  "history.kindMerge": ["与其他笔记合并", "與其他筆記合併", "Merged with another note"],
  "history.kindRestore": ["恢复了旧版本", "復原了舊版本", "Restored an earlier version"],
  "history.editedBoth": [
    "改了 {{count}} 个块和笔记信息",
    "改了 {{count}} 個區塊和筆記資訊",
    {
      one: "{{count}} block and the note’s details",
      other: "{{count}} blocks and the note’s details",
    },
  ],
  "history.editedBlocks": [
    "改了 {{count}} 个块",
    "改了 {{count}} 個區塊",
    { one: "{{count}} block changed", other: "{{count}} blocks changed" },
  ],
  "history.editedObject": ["改了标题或属性", "改了標題或屬性", "Title or properties changed"],
  "history.mediaImage": ["图片", "圖片", "Image"],
  "history.mediaFile": ["文件", "檔案", "File"],
  "history.mediaDiagram": ["图示", "圖示", "Diagram"],
  "history.mediaOther": ["嵌入内容", "嵌入內容", "Embedded content"],
  "history.conflicts": [
    "{{count}} 处改动撞在了一起",
    "{{count}} 處變動撞在一起",
    {
      one: "{{count}} version from another device",
      other: "{{count}} versions from other devices",
    },
  ],
  "history.conflictsHint": [
    "两台设备改了同一处，笔记里只放得下一个版本。另一个留在这里，由你决定。",
    "兩台裝置改了同一處，筆記裡只放得下一個版本。另一個留在這裡，由你決定。",
    "Two devices changed the same thing, and the note has room for one. The other waits here for you to decide.",
  ],
  "history.useThis": ["用这个", "用這個", "Use this one"],
  "history.dropThis": ["不要了", "不要了", "Discard"],
  "history.conflictTitle": ["标题：{{v0}}", "標題：{{v0}}", "Title: {{v0}}"],
  "history.conflictNow": ["现在是", "現在是", "It says now"],
  "history.conflictGone": [
    "这一块现在已经删除",
    "這個區塊現在已經刪除",
    "The block has been deleted since",
  ],
  "history.errorOffline": [
    "查看历史需要联网",
    "查看歷史需要連線",
    "Version history needs a connection",
  ],
  "history.errorUnavailable": [
    "暂时读不到历史，请稍后再试",
    "暫時讀不到歷史，請稍後再試",
    "The history can’t be reached right now. Try again later.",
  ],
  "history.errorTooOld": [
    "只保留最近 {{v0}} 天的版本",
    "只保留最近 {{v0}} 天的版本",
    "Only versions of the last {{v0}} days are kept",
  ],
  "history.errorInTrash": [
    "笔记在回收站里，请先把它恢复",
    "筆記在垃圾桶裡，請先把它復原",
    "The note is in the trash. Restore it from there first.",
  ],
  "history.errorRejected": [
    "没能恢复：这个标题已被别的笔记使用",
    "無法復原：這個標題已被別的筆記使用",
    "This can’t be restored because another note has the title",
  ],
  "history.errorNotFound": [
    "这个版本已经不在了",
    "這個版本已經不在了",
    "This version is no longer there",
  ],
  "history.errorUnsent": [
    "还有改动没有上传，请等同步完成后再试",
    "還有變動沒有上傳，請等同步完成後再試",
    "Some edits have yet to be uploaded. Try again once they are synced.",
  ],

  "trashPage.emptyTrash": ["清空回收站", "清空垃圾桶", "Empty trash"],
  "trashPage.deletedObjectsAreKeptHereAndCan": [
    "删除的内容保留在这里，可以随时恢复。",
    "刪除的內容保留在這裡，可以隨時復原。",
    "What you delete stays here until you bring it back or delete it for good.",
  ],
  "trashPage.trashIsEmpty": ["回收站是空的", "垃圾桶是空的", "The trash is empty"],
  "trashPage.search": ["搜索回收站", "搜尋垃圾桶", "Search the trash"],
  "trashPage.allTypes": ["全部类型", "全部類型", "All types"],
  "trashPage.selectAll": ["全选", "全選", "Select all"],
  "trashPage.selected": ["已选 {{count}} 项", "已選 {{count}} 項", "{{formattedCount}} selected"],
  "trashPage.restoreSelected": ["恢复", "復原", "Restore"],
  "trashPage.restored": [
    "已恢复 {{formattedCount}} 项",
    "已復原 {{formattedCount}} 項",
    { one: "Restored", other: "{{formattedCount}} restored" },
  ],
  "trashPage.deleteSelected": [
    "永久删除 {{count}} 项",
    "永久刪除 {{count}} 項",
    "Delete {{formattedCount}} for good",
  ],
  "trashPage.noMatches": ["没有匹配的内容", "沒有符合的內容", "Nothing matches"],
  "trashPage.batch": [
    "{{time}} 删除了 {{count}} 项",
    "{{time}} 刪除了 {{count}} 項",
    "{{formattedCount}} deleted on {{time}}",
  ],
  "trashPage.restoreBatch": ["全部恢复", "全部復原", "Restore all"],
  "trashPage.select": ["选择“{{title}}”", "選取「{{title}}」", "Select “{{title}}”"],
  "trashPage.restore": ["恢复", "復原", "Restore"],
  "trashPage.deleteForever": ["永久删除", "永久刪除", "Delete for good"],
  "trashPage.confirmMany": [
    "永久删除 {{count}} 项？",
    "永久刪除 {{count}} 項？",
    "Delete {{formattedCount}} for good?",
  ],
  "trashPage.manyDescription": [
    "它们的内容和历史会从所有设备上消失，无法恢复。",
    "它們的內容和歷史會從所有裝置上消失，無法復原。",
    "They disappear from all devices, and nothing brings them back.",
  ],
  "trashPage.oneDescription": [
    "它会从所有设备上消失，无法恢复。",
    "它會從所有裝置上消失，無法復原。",
    "It disappears from all devices, and nothing brings it back.",
  ],
  "trashPage.checkingLinks": [
    "正在检查有哪些笔记链接到这里…",
    "正在檢查有哪些筆記連結到這裡…",
    "Looking for notes that link here…",
  ],
  "trashPage.linkedMany": [
    "仍有 {{count}} 篇笔记链接到它们",
    "仍有 {{count}} 篇筆記連結到它們",
    {
      one: "{{formattedCount}} note still links to them",
      other: "{{formattedCount}} notes still link to them",
    },
  ],
  "trashPage.linkedOne": [
    "仍有 {{count}} 篇笔记链接到它",
    "仍有 {{count}} 篇筆記連結到它",
    {
      one: "{{formattedCount}} note still links to it",
      other: "{{formattedCount}} notes still link to it",
    },
  ],

  "trashBanner.thisObjectIsInTheTrash": [
    "这篇笔记在回收站中",
    "這篇筆記在垃圾桶中",
    "This note is in the trash",
  ],
  "trashBanner.restore": ["恢复", "復原", "Restore"],
  "trashBanner.deletePermanently": ["永久删除", "永久刪除", "Delete for good"],

  "batchTrash.done": [
    "已将 {{count}} 个对象移到回收站",
    "已將 {{count}} 個物件移到垃圾桶",
    { one: "{{count}} object moved to the trash", other: "{{count}} objects moved to the trash" },
  ],
  "batchTrash.skippedTail": [
    "，跳过了 {{count}} 个",
    "，略過了 {{count}} 個",
    ", {{count}} skipped",
  ],
  "batchTrash.selectAll": ["全选", "全選", "Select all"],
  "batchTrash.selectGroup": [
    "选择“{{group}}”中的全部",
    "選取「{{group}}」中的全部",
    "Select all in “{{group}}”",
  ],
  "batchTrash.select": ["选择“{{title}}”", "選取「{{title}}」", "Select “{{title}}”"],
  "batchTrash.allBlocked": [
    "这些内容不能移到回收站",
    "這些內容不能移到垃圾桶",
    "None of these can go to the trash",
  ],
  "batchTrash.confirmTitle": [
    "将 {{count}} 篇笔记移到回收站？",
    "將 {{count}} 篇筆記移到垃圾桶？",
    {
      one: "Move {{formattedCount}} note to the trash?",
      other: "Move {{formattedCount}} notes to the trash?",
    },
  ],
  "batchTrash.confirmBody": [
    "之后可以从回收站恢复。",
    "之後可以從垃圾桶復原。",
    "You can bring them back from the trash.",
  ],
  "batchTrash.databaseNote": [
    "其中有数据库。移走它不会移走里面的笔记。",
    "其中有資料庫。移走它不會移走裡面的筆記。",
    "A database is among them. The notes that it shows stay.",
  ],
  "batchTrash.skippedNote": [
    "另有 {{count}} 项不能移走，会保留",
    "另有 {{count}} 項不能移走，會保留",
    "{{formattedCount}} more can’t be trashed and stay",
  ],
  "batchTrash.checkingLinks": [
    "正在检查有哪些笔记链接到这里…",
    "正在檢查有哪些筆記連結到這裡…",
    "Looking for notes that link here…",
  ],
  "batchTrash.linked": [
    "有 {{count}} 篇笔记链接到它们",
    "有 {{count}} 篇筆記連結到它們",
    {
      one: "{{formattedCount}} note links to them",
      other: "{{formattedCount}} notes link to them",
    },
  ],
  "batchTrash.keepDailies": [
    "保留其中的 {{count}} 篇日记",
    "保留其中的 {{count}} 篇日記",
    {
      one: "Keep the {{formattedCount}} daily note",
      other: "Keep the {{formattedCount}} daily notes",
    },
  ],
  "batchTrash.nothingLeft": ["没有可移走的内容", "沒有可移走的內容", "Nothing was left to move"],
  "batchTrash.moveToTrash": ["移到回收站", "移到垃圾桶", "Move to trash"],
  "batchTrash.moveSelected": [
    "将 {{count}} 项移到回收站",
    "將 {{count}} 項移到垃圾桶",
    "Move {{formattedCount}} to trash",
  ],
  "batchTrash.selected": ["已选 {{count}} 项", "已選 {{count}} 項", "{{formattedCount}} selected"],
  "batchTrash.clear": ["取消选择", "取消選取", "Clear the selection"],
  "batchTrash.rowActions": ["“{{title}}”的操作", "「{{title}}」的操作", "Actions for “{{title}}”"],
  "batchTrash.open": ["打开", "開啟", "Open"],
  "batchTrash.openNewTab": ["在新标签页打开", "在新分頁開啟", "Open in a new tab"],
  "batchTrash.openRight": ["在右栏打开", "在右欄開啟", "Open on the right"],
  "batchTrash.copyLink": ["复制链接", "複製連結", "Copy link"],
} as const satisfies TextTable
