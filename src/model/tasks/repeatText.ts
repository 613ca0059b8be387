/*
 * Turns a repeat rule into a phrase in the current language, with its end appended on request. The
 * interval is worded first, from the rule and the day of the task, since a rule may leave its
 * weekday or day of the month to that date. The texts come from `translate`, and dates within them
 * are shortened to month and day.
 */
import { dayLabel } from "../dates/dayLabels.ts"
import { dayParts, weekdayIndex } from "../dates/dayMath.ts"
import type { MessageKey } from "../i18n/messages.ts"
import { joinItems } from "../i18n/punctuation.ts"
import { currentLanguage, translate } from "../i18n/translate.ts"
import { isWorkdaysRule, type RepeatRule, type RepeatUnit } from "./repeatRules.ts"

/** Monday first. */
export const weekdayNames = (): readonly string[] =>
  currentLanguage() === "en"
    ? ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"]
    : ["一", "二", "三", "四", "五", "六", "日"]

export const repeatUnitKeys: Readonly<Record<RepeatUnit, MessageKey>> = {
  day: "tasks.unitDay",
  week: "tasks.unitWeek",
  month: "tasks.unitMonth",
  year: "tasks.unitYear",
}

/** Month and day, never the year. */
const monthDayLabel = (day: string): string =>
  dayLabel(day, `${day.slice(0, 4)}-01-01`, currentLanguage()).label

const describeInterval = (rule: RepeatRule, day: string): string => {
  // 12 months become 1 year and 24 become 2, while 18 stay months. From here on `unit` and `every`
  // must be used together, not the members of the rule.
  const isYearly = rule.unit === "month" && rule.every % 12 === 0
  const unit = isYearly ? "year" : rule.unit
  const every = isYearly ? rule.every / 12 : rule.every
  // Comes before the units because such a rule counts from the day of completion: weekdays or a
  // day of the month play no part in its next date.
  if (rule.basis === "completion") {
    return translate("tasks.repeatAfter", {
      every,
      unit: translate(repeatUnitKeys[unit], { count: every }),
    })
  }
  switch (unit) {
    case "day":
      return every === 1
        ? translate("tasks.repeatDaily")
        : translate("tasks.repeatEveryDays", { every })
    case "week": {
      // Holds for an interval of one week only; Monday to Friday every two weeks lists its five
      // names below.
      if (isWorkdaysRule(rule)) return translate("tasks.repeatWorkdays")
      const names = weekdayNames()
      // Without weekdays the task's own one is named, the same fallback by which `nextOccurrence`
      // finds the date.
      const days = joinItems((rule.weekdays ?? [weekdayIndex(day)]).map(weekday => names[weekday]!))
      return every === 1
        ? translate("tasks.repeatWeekly", { days })
        : translate("tasks.repeatEveryWeeks", { every, days })
    }
    case "month": {
      const monthDay = rule.monthDay ?? dayParts(day)[2]
      if (monthDay === "last") return translate("tasks.repeatMonthlyLast")
      return every === 1
        ? translate("tasks.repeatMonthly", { day: monthDay })
        : translate("tasks.repeatEveryMonths", { every, day: monthDay })
    }
    case "year":
      return every === 1
        ? translate("tasks.repeatYearly", { date: monthDayLabel(day) })
        : translate("tasks.repeatEveryYears", { every })
  }
}

/** The rule in words, for a task on that day. */
export const describeRepeat = (rule: RepeatRule, day: string, withEnd = true): string => {
  // A normalized rule has an end day or a count, not both, so at most one part follows the
  // interval.
  const parts = [describeInterval(rule, day)]
  if (withEnd && rule.until) {
    parts.push(translate("tasks.repeatUntil", { date: monthDayLabel(rule.until) }))
  }
  if (withEnd && rule.count) parts.push(translate("tasks.repeatCount", { count: rule.count }))
  return parts.join(" · ")
}
