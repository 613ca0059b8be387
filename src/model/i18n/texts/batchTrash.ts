/*
 * Holds the wording for selecting several objects and for the result of moving them to the trash.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `skippedTail` begins with its own comma, so it goes right behind `done` with no space added: 3
 * moved and 1 skipped give "3 objects moved to the trash, 1 skipped". The two are separate rows
 * because each has its own `count`.
 */
export const batchTrashTexts = {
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
} as const satisfies TextTable
