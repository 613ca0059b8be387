/*
 * Words the version history of a note, from the list of versions and the comparison with the
 * present to restoring one and settling conflicts between devices. Rows hold Simplified Chinese,
 * Traditional Chinese and English in that order. Where the English depends on a number, its place
 * is taken by an object with a `one` and an `other` form, while the Chinese strings stay the same
 * for any count. The error rows at the end tell the user why the history can't be read or a
 * version can't be restored, and often what to do next.
 */
import type { TextTable } from "../languages.ts"

/**
 * `{{count}}` drives the choice between `one` and `other`: in `history.conflicts`, 1 gives "1
 * version from another device" and 3 gives "3 versions from other devices". The length of the
 * history is passed as `{{v0}}` and not written into the text, so `empty`, `pick`, `onlyNow` and
 * `errorTooOld` need the same value to agree. Two rows deal with a title that another note has
 * taken: `titleKept` reports a restore that went through without the title, `errorRejected` one
 * that did not happen. `history.gone` ends in a colon because the lines concerned are meant to
 * follow it.
 */
export const historyTexts = {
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
} as const satisfies TextTable
