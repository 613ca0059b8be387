/*
 * Holds the wording for changing many notes at once, either one property of them or their type.
 * Both ways run through the same stages: a label with the number selected, a question before the
 * change, and a notice afterwards. The question also has notes for what stays as it is or cannot
 * be converted. Short phrases describe the change itself and are made to be put into a longer
 * sentence.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Where a row states a number, the Chinese texts take `count` and the English ones
 * `formattedCount`, so a caller must pass both: 1200 and "1,200" give "修改所选 1200 项" and "Edit
 * 1,200 selected". The `sum` phrases are lower case in English because they fit behind the colon
 * of `done`, as in "4 notes changed: clear “Status”". `convertSkippedTail` brings its own comma
 * and follows `convertDone`: "8 notes turned into Book, 2 skipped". `noFieldsMixed` is for notes
 * that share no property, `noFields` for properties that cannot be changed in bulk.
 */
export const bulkEditTexts = {
  "bulkEdit.editProperty": ["修改属性", "修改屬性", "Edit a property"],
  "bulkEdit.convertType": ["更改类型", "變更類型", "Change type"],
  "bulkEdit.layout": ["笔记布局", "筆記版面", "Layout"],
  "bulkEdit.noFieldsMixed": [
    "所选笔记没有共同的属性",
    "所選筆記沒有共同的屬性",
    "They share no property",
  ],
  "bulkEdit.noFields": [
    "没有可批量修改的属性",
    "沒有可批次修改的屬性",
    "None of its properties can be changed for many at once",
  ],
  "bulkEdit.noConvertTargets": [
    "这些内容不能更改类型",
    "這些內容不能變更類型",
    "Their type can’t be changed",
  ],
  "bulkEdit.editSelected": [
    "修改所选 {{count}} 项",
    "修改所選 {{count}} 項",
    "Edit {{formattedCount}} selected",
  ],
  "bulkEdit.convertSelected": [
    "更改所选 {{count}} 项的类型",
    "變更所選 {{count}} 項的類型",
    "Change type of {{formattedCount}} selected",
  ],
  "bulkEdit.modeSet": ["设为", "設為", "Set"],
  "bulkEdit.modeClear": ["清除", "清除", "Clear"],
  "bulkEdit.modeAdd": ["添加", "新增", "Add"],
  "bulkEdit.modeRemove": ["移除", "移除", "Remove"],
  "bulkEdit.modeCheck": ["勾选", "勾選", "Check"],
  "bulkEdit.modeUncheck": ["取消勾选", "取消勾選", "Uncheck"],
  "bulkEdit.title": ["修改“{{name}}”", "修改「{{name}}」", "Edit “{{name}}”"],
  "bulkEdit.scope": [
    "应用于 {{count}} 项",
    "套用於 {{count}} 項",
    { one: "For {{formattedCount}} note", other: "For {{formattedCount}} notes" },
  ],
  "bulkEdit.how": ["修改方式", "修改方式", "How"],
  "bulkEdit.apply": ["应用", "套用", "Apply"],
  "bulkEdit.valuePlaceholder": ["输入内容", "輸入內容", "Value"],
  "bulkEdit.sumClear": ["清除“{{name}}”", "清除「{{name}}」", "clear “{{name}}”"],
  "bulkEdit.sumCheck": ["勾选“{{name}}”", "勾選「{{name}}」", "check “{{name}}”"],
  "bulkEdit.sumUncheck": ["取消勾选“{{name}}”", "取消勾選「{{name}}」", "uncheck “{{name}}”"],
  "bulkEdit.sumAdd": [
    "在“{{name}}”中添加 {{value}}",
    "在「{{name}}」中新增 {{value}}",
    "add {{value}} to “{{name}}”",
  ],
  "bulkEdit.sumRemove": [
    "从“{{name}}”中移除 {{value}}",
    "從「{{name}}」中移除 {{value}}",
    "remove {{value}} from “{{name}}”",
  ],
  "bulkEdit.sumSet": [
    "将“{{name}}”设为 {{value}}",
    "將「{{name}}」設為 {{value}}",
    "set “{{name}}” to {{value}}",
  ],
  "bulkEdit.andMore": [
    "{{list}} 等 {{count}} 项",
    "{{list}} 等 {{count}} 項",
    "{{list}} and more ({{formattedCount}})",
  ],
  "bulkEdit.nothing": ["没有需要修改的内容", "沒有需要修改的內容", "Nothing to change"],
  "bulkEdit.confirmTitle": [
    "修改 {{count}} 篇笔记？",
    "修改 {{count}} 篇筆記？",
    "Change {{formattedCount}} notes?",
  ],
  "bulkEdit.unchanged": [
    "另有 {{count}} 篇已是如此",
    "另有 {{count}} 篇已是如此",
    "{{formattedCount}} are like that already",
  ],
  "bulkEdit.confirmBody": [
    "之后可用 {{key}} 撤销。",
    "之後可用 {{key}} 復原。",
    "{{key}} undoes it.",
  ],
  "bulkEdit.done": [
    "已修改 {{count}} 篇：{{what}}",
    "已修改 {{count}} 篇：{{what}}",
    "{{formattedCount}} notes changed: {{what}}",
  ],
  "bulkEdit.convertNothing": [
    "所选内容已经是{{type}}",
    "所選內容已經是{{type}}",
    "They already are of type {{type}}",
  ],
  "bulkEdit.convertConfirmTitle": [
    "将 {{count}} 篇笔记转为{{type}}？",
    "將 {{count}} 篇筆記轉為{{type}}？",
    "Turn {{formattedCount}} notes into {{type}}?",
  ],
  "bulkEdit.convertConfirmNote": [
    "属性会保留。之后可用 {{key}} 撤销。",
    "屬性會保留。之後可用 {{key}} 復原。",
    "Their properties stay. {{key}} undoes it.",
  ],
  "bulkEdit.convertUnchanged": [
    "另有 {{count}} 篇已是{{type}}",
    "另有 {{count}} 篇已是{{type}}",
    "{{formattedCount}} already are {{type}}",
  ],
  "bulkEdit.convertSkippedNote": [
    "另有 {{count}} 项不能转换",
    "另有 {{count}} 項不能轉換",
    "{{formattedCount}} can’t be turned into it",
  ],
  "bulkEdit.convertConfirmAction": ["转换", "轉換", "Change type"],
  "bulkEdit.convertDone": [
    "已将 {{count}} 篇转为{{type}}",
    "已將 {{count}} 篇轉為{{type}}",
    "{{formattedCount}} notes turned into {{type}}",
  ],
  "bulkEdit.convertSkippedTail": [
    "，跳过 {{count}} 项",
    "，略過 {{count}} 項",
    ", {{formattedCount}} skipped",
  ],
} as const satisfies TextTable
