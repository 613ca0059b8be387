/*
 * Wording for repeating tasks and for changes to many tasks at once. One group of rows describes a
 * repeat rule in words, another reports what happened when a task was completed, skipped or
 * missed. Some rows are pieces: a unit is translated first and then placed into a longer sentence.
 */
import type { TextTable } from "../textRow.ts"

/**
 * repeatAfter takes a unit that is already in the right language and number: 3 with "days" gives
 * "3 days after completion", 1 with "day" gives "1 day after completion". An interval of 1 has its
 * own rows, such as repeatDaily, because the English interval texts are written for 2 or more. In
 * the weekly rows the Chinese texts already contain 周 or 週, so days must not repeat it: 一 gives
 * 每周一. Likewise 日 follows the day number in the monthly rows. The month unit includes the measure
 * word 个 or 個.
 */
export const tasksTexts = {
  "tasks.unitDay": ["天", "天", { one: "day", other: "days" }],
  "tasks.unitWeek": ["周", "週", { one: "week", other: "weeks" }],
  "tasks.unitMonth": ["个月", "個月", { one: "month", other: "months" }],
  "tasks.unitYear": ["年", "年", { one: "year", other: "years" }],
  "tasks.repeatAfter": [
    "完成后 {{every}} {{unit}}",
    "完成後 {{every}} {{unit}}",
    "{{every}} {{unit}} after completion",
  ],
  "tasks.repeatDaily": ["每天", "每天", "Every day"],
  "tasks.repeatEveryDays": ["每 {{every}} 天", "每 {{every}} 天", "Every {{every}} days"],
  "tasks.repeatWorkdays": ["每个工作日", "每個工作日", "Every weekday"],
  "tasks.repeatWeekly": ["每周{{days}}", "每週{{days}}", "Weekly on {{days}}"],
  "tasks.repeatEveryWeeks": [
    "每 {{every}} 周（周{{days}}）",
    "每 {{every}} 週（週{{days}}）",
    "Every {{every}} weeks on {{days}}",
  ],
  "tasks.repeatMonthly": ["每月 {{day}} 日", "每月 {{day}} 日", "Monthly on day {{day}}"],
  "tasks.repeatMonthlyLast": ["每月最后一天", "每月最後一天", "Monthly on the last day"],
  "tasks.repeatEveryMonths": [
    "每 {{every}} 个月的 {{day}} 日",
    "每 {{every}} 個月的 {{day}} 日",
    "Every {{every}} months on day {{day}}",
  ],
  "tasks.repeatYearly": ["每年 {{date}}", "每年 {{date}}", "Yearly on {{date}}"],
  "tasks.repeatEveryYears": ["每 {{every}} 年", "每 {{every}} 年", "Every {{every}} years"],
  "tasks.repeatUntil": ["至 {{date}}", "至 {{date}}", "until {{date}}"],
  "tasks.repeatCount": [
    "共 {{count}} 次",
    "共 {{count}} 次",
    { one: "{{count}} time", other: "{{count}} times" },
  ],
  "tasks.undo": ["撤销", "復原", "Undo"],
  "tasks.repeatDone": [
    "已完成，下一次：{{date}}",
    "已完成，下一次：{{date}}",
    "Done. Next: {{date}}",
  ],
  "tasks.repeatSkipped": [
    "已跳过，下一次：{{date}}",
    "已略過，下一次：{{date}}",
    "Skipped. Next: {{date}}",
  ],
  "tasks.repeatFinished": [
    "重复任务已全部完成 {{progress}}",
    "重複任務已全部完成 {{progress}}",
    "Repeating task finished {{progress}}",
  ],
  "tasks.repeatMissed": ["错过了：{{days}}", "錯過了：{{days}}", "Missed: {{days}}"],
  "tasks.bulkMovedToday": [
    "已将 {{count}} 个任务改到今天",
    "已將 {{count}} 個任務改到今天",
    { one: "Moved {{count}} task to today", other: "Moved {{count}} tasks to today" },
  ],
  "tasks.bulkClearedDate": [
    "已清除 {{count}} 个任务的日期",
    "已清除 {{count}} 個任務的日期",
    { one: "Cleared the date of {{count}} task", other: "Cleared the dates of {{count}} tasks" },
  ],
  "tasks.quickAdd": ["快速添加任务", "快速新增任務", "Quick add task"],
} as const satisfies TextTable
