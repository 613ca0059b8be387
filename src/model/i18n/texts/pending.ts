/*
 * Wording for the list of changes that the server refused, where the user can copy, export or
 * discard what was written. An entry is described from two groups of rows: pending.what tells
 * which change it was, pending.reason why it wasn't accepted. Discarding is final, which the
 * confirmation says before it happens.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Part of each key under pending.reason is in snake case, such as name_conflict, unlike the camel
 * case elsewhere; code that builds these keys depends on the exact spelling. pending.reason.other
 * takes the unnamed reason in {{v0}}, so the user still sees something specific. In
 * pending.what.rename, {{v0}} is the old title and {{v1}} the new one: “Plan” and “Goals” give
 * Rename “Plan” to “Goals”. pending.what.trash covers both directions, so it doesn't tell whether
 * the note was going in or out.
 */
export const pendingTexts = {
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
  "pending.reason.server_error": ["服务器出错了", "伺服器出錯了", "The server ran into a fault"],
  "pending.reason.other": ["没有被接受（{{v0}}）", "沒有被接受（{{v0}}）", "Not accepted ({{v0}})"],
} as const satisfies TextTable
