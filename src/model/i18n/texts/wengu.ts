/*
 * Wording for the daily review, which counts the notes created and revisited in a day against a
 * goal for each, and sums them up by week, month and streak.
 */
import type { TextTable } from "../textRow.ts"

/**
 * In the pairs, the plain name is what was reached and the name ending in `Target` is the goal:
 * `iterated` 3 with `iteratedTarget` 5 gives “3/5 revisited”. English may order the placeholders
 * differently, as in `cellTip`, where the weekday comes before the date. `daysUnit` holds only the
 * word, yet it needs the number as a parameter to choose its form: 1 gives “day”, 7 gives “days”,
 * and no number at all gives “days”.
 */
export const wenguTexts = {
  "wengu.title": ["每日温故", "每日溫故", "Daily review"],
  "wengu.summary": [
    "迭代 {{iterated}}/{{iteratedTarget}} · 新建 {{created}}/{{createdTarget}}",
    "迭代 {{iterated}}/{{iteratedTarget}} · 新增 {{created}}/{{createdTarget}}",
    "{{iterated}}/{{iteratedTarget}} revisited · {{created}}/{{createdTarget}} new",
  ],
  "wengu.metToday": ["今天已达标", "今天已達標", "Today’s goals are met"],
  "wengu.metDay": ["这一天已达标", "這一天已達標", "The day’s goals were met"],
  "wengu.empty": [
    "还没有。每天的目标：新建 {{created}} 篇，迭代 {{iterated}} 篇。",
    "還沒有。每天的目標：新增 {{created}} 篇，迭代 {{iterated}} 篇。",
    "None yet. The goal for a day: {{created}} new notes, {{iterated}} revisited.",
  ],
  "wengu.iterated": ["迭代的笔记", "迭代的筆記", "Revisited notes"],
  "wengu.created": ["新建的笔记", "新增的筆記", "New notes"],
  "wengu.showMore": ["再显示 {{count}} 篇", "再顯示 {{count}} 篇", "Show {{count}} more"],
  "wengu.showLess": ["只显示 {{count}} 篇", "只顯示 {{count}} 篇", "Show only {{count}}"],
  "wengu.heatmap": ["温故", "溫故", "Review"],
  "wengu.todayIterated": ["今日迭代", "今日迭代", "Revisited"],
  "wengu.todayCreated": ["今日新建", "今日新增", "New"],
  "wengu.monthMet": ["本月达标", "本月達標", "Month"],
  "wengu.streak": ["连续达标", "連續達標", "Streak"],
  "wengu.daysUnit": ["天", "天", { one: "day", other: "days" }],
  "wengu.heatAria": [
    "最近 {{weeks}} 周，每天的目标是迭代 {{iterated}} 篇、新建 {{created}} 篇",
    "最近 {{weeks}} 週，每天的目標是迭代 {{iterated}} 篇、新增 {{created}} 篇",
    "The last {{weeks}} weeks; the goal for a day is {{iterated}} revisited and {{created}} new notes",
  ],
  "wengu.cellTip": [
    "{{date}} {{weekday}}：迭代 {{iterated}}/{{iteratedTarget}}，新建 {{created}}/{{createdTarget}}",
    "{{date}} {{weekday}}：迭代 {{iterated}}/{{iteratedTarget}}，新增 {{created}}/{{createdTarget}}",
    "{{weekday}} {{date}}: {{iterated}}/{{iteratedTarget}} revisited, {{created}}/{{createdTarget}} new",
  ],
  "wengu.week": [
    "本周：迭代 {{iterated}}/{{iteratedTarget}} · 新建 {{created}}/{{createdTarget}}",
    "本週：迭代 {{iterated}}/{{iteratedTarget}} · 新增 {{created}}/{{createdTarget}}",
    "Week: {{iterated}}/{{iteratedTarget}} revisited · {{created}}/{{createdTarget}} new",
  ],
} as const satisfies TextTable
