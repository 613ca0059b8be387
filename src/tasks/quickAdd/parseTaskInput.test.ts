/*
 * Checks how one typed line, in Chinese or English, is split into a title and a date, deadline,
 * repeat rule and quadrant. Tables of texts run through parseTaskInput with one fixed day, and
 * small helpers build the expected objects so that a row states only what differs. Some tables
 * hold phrases that must be read, others look-alikes that must stay in the title, so widening a
 * pattern for one table can break another. The last two tests cover the character ranges of the
 * phrases and the step from a parse to task properties. The tests share only constants, so their
 * order doesn't matter.
 */
import { expect, test } from "vitest"
import { addDays } from "#model/dates/dayMath.ts"
import {
  taskDateProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
} from "#model/objects/builtinProperties.ts"
import { parseTaskInput, taskPropertiesFromParse } from "./parseTaskInput.ts"

/**
 * The expected dates are counted from this day. As it is a Thursday, Friday is 03-06, Saturday
 * 03-07 and the next Monday 03-09. As it is the 5th, "3号" has passed and means 04-03, while a
 * series on the 5th can begin today. Changing it means working out the expected dates again.
 */
const today = "2026-03-05" // a Thursday

/**
 * Takes month and day, as in "03-06", and always puts 2026 before them. Rows that reach into 2027
 * write the date out. There is no time key, so a parse that wrongly adds an hour fails.
 */
const day = (end: string) => ({ date: { day: `2026-${end}` } })
/**
 * Weekdays count from Monday as 0 to Sunday as 6, so "每周五" expects [4]. `more` is spread last and
 * can therefore replace `every` and `basis`, as the "完成后每3天" row does with 3 and "completion".
 */
const repeat = (unit: string, more: object = {}) => ({
  repeat: { unit, every: 1, basis: "calendar", ...more },
})
/**
 * A range carries endDay even when it ends on the day it began, because parseTaskInput fills it in
 * whenever there is an end time.
 */
const afternoon = { day: today, time: "15:00", endDay: today, endTime: "17:00" }

// Two rows show how a series gets its first day. "每两周一三" has two weekdays, so the two-week step
// counts from the current week, which began on 03-02, and gives 03-16. "每0周一" keeps `every: 0` in
// the parse as typed; only firstDay normalizes the rule for its search, which gives 03-09. Rows
// such as "!1 !2 两个象限" show that the first phrase of a kind counts and the second stays in the
// title. "abc!3 def" shows that a quadrant mark is read even inside a word, unlike days and times.
test.each<[text: string, title: string, found: object]>([
  ["明天下午3点开会", "开会", { date: { day: "2026-03-06", time: "15:00" } }],
  [
    "写周报 每周五 !2",
    "写周报",
    { ...repeat("week", { weekdays: [4] }), ...day("03-06"), quadrant: "q2" },
  ],
  ["交报告 截止3月10日 !1", "交报告", { deadline: { day: "2026-03-10" }, quadrant: "q1" }],
  ["明天 截止周五 写方案", "写方案", { ...day("03-06"), deadline: { day: "2026-03-06" } }],
  ["下午3点到5点 评审", "评审", { date: afternoon }],
  ["9点到5点 值班", "到5点 值班", { date: { day: today, time: "09:00" } }],
  [
    "每个工作日 站会",
    "站会",
    { ...repeat("week", { weekdays: [0, 1, 2, 3, 4] }), ...day("03-05") },
  ],
  [
    "每两周一三 例会",
    "例会",
    { ...repeat("week", { every: 2, weekdays: [0, 2] }), ...day("03-16") },
  ],
  ["每月最后一天 对账", "对账", { ...repeat("month", { monthDay: "last" }), ...day("03-31") }],
  [
    "完成后每3天 浇花",
    "浇花",
    { ...repeat("day", { every: 3, basis: "completion" }), ...day("03-05") },
  ],
  ["每0周一 例会", "例会", { ...repeat("week", { every: 0, weekdays: [0] }), ...day("03-09") }],
  ["本周一 回顾", "回顾", day("03-02")],
  ["下下周三 出差", "出差", day("03-18")],
  ["二十一点半 关灯", "关灯", { date: { day: today, time: "21:30" } }],
  ["3/13(五) 下午兩點 開會", "開會", { date: { day: "2026-03-13", time: "14:00" } }],
  ["晚间七点半 散步", "散步", { date: { day: today, time: "19:30" } }],
  ["深夜11点 关灯", "关灯", { date: { day: today, time: "23:00" } }],
  ["夜裡11點 洗衣服", "洗衣服", { date: { day: today, time: "23:00" } }],
  ["清晨6点 跑步", "跑步", { date: { day: today, time: "06:00" } }],
  ["午后三点 喝茶", "喝茶", { date: { day: today, time: "15:00" } }],
  ["三点一刻 开会", "开会", { date: { day: today, time: "03:15" } }],
  ["3:30pm call plumber", "call plumber", { date: { day: today, time: "15:30" } }],
  ["call plumber 3pm-5pm", "call plumber", { date: afternoon }],
  ["buy 3 amps", "buy 3 amps", {}],
  ["Dentist next Tuesday at 3pm", "Dentist", { date: { day: "2026-03-10", time: "15:00" } }],
  [
    "On friday look at offers by 9:30",
    "look at offers",
    { date: { day: "2026-03-06", time: "09:30" } },
  ],
  ["log on tomorrow", "log on", day("03-06")],
  ["swap shifts with Saturday", "swap shifts with Saturday", {}],
  ["work on monthly report", "work on monthly report", {}],
  ["next friday lunch", "lunch", day("03-13")],
  ["every monday gym", "gym", { ...repeat("week", { weekdays: [0] }), ...day("03-09") }],
  ["every mon/wed/fri gym", "gym", { ...repeat("week", { weekdays: [0, 2, 4] }), ...day("03-06") }],
  ["每周一/三/五 透析", "透析", { ...repeat("week", { weekdays: [0, 2, 4] }), ...day("03-06") }],
  ["Mon/Wed/Fri 8am gym", "Mon/Wed/Fri 8am gym", {}],
  ["周一/三 8点 健身", "周一/三 8点 健身", {}],
  ["周二、四 8点 健身", "周二、四 8点 健身", {}],
  ["every tues, thurs gym", "gym", { ...repeat("week", { weekdays: [1, 3] }), ...day("03-05") }],
  ["every fri report", "report", { ...repeat("week", { weekdays: [4] }), ...day("03-06") }],
  ["due tomorrow submit form", "submit form", { deadline: { day: "2026-03-06" } }],
  ["due 3pm report", "due report", { date: { day: today, time: "15:00" } }],
  ["Monthly report", "Monthly report", {}],
  ["Pay the rent monthly", "Pay the rent", { ...repeat("month"), ...day("03-05") }],
  ["buy 2.5 kg apples", "buy 2.5 kg apples", {}],
  ["2026-02-30 ghost", "2026-02-30 ghost", {}],
  ["2-29 party", "2-29 party", {}],
  ["!1 !2 两个象限", "!2 两个象限", { quadrant: "q1" }],
  ["abc!3 def", "abc def", { quadrant: "q3" }],
  ["  ", "", {}],
])("reads %j", (text, title, found) => {
  // Tokens are taken out so that rows needn't state positions. The rest is compared as a whole: a
  // part that was found but isn't in the row, such as an extra deadline, fails the test.
  const { tokens, ...parse } = parseTaskInput(text, today)
  expect(parse).toEqual({ title, ...found })
  // In literal mode the same text must come back with only its outer blanks removed. Nothing is
  // read, so even "明天下午3点开会" keeps all its words.
  expect(parseTaskInput(text, today, true)).toEqual({ title: text.trim(), tokens: [] })
})

/**
 * For ranges within one day: `end` is the month and day of both ends.
 */
const span = (time: string, endTime: string, end = "03-05") => ({
  date: { day: `2026-${end}`, time, endDay: `2026-${end}`, endTime },
})

// In these rows only one side of the range has minutes, "pm" or "点", and that is enough to read
// the bare number on the other side as an hour. The end may move past noon to stay behind the
// start: "11-1:30" ends at 13:30. In "Dinner tonight 7-8:30" neither side says which half of the
// day is meant, so timeInPart uses "tonight" to shift both, giving 19:00 to 20:30.
test.each<[text: string, title: string, found: object]>([
  ["Standup tomorrow 9-9:30", "Standup", span("09:00", "09:30", "03-06")],
  ["Dinner tonight 7-8:30", "Dinner", span("19:00", "20:30")],
  ["Standup 9:30-10", "Standup", span("09:30", "10:00")],
  ["Lunch 11-1:30", "Lunch", span("11:00", "13:30")],
  ["call 3pm-5", "call", span("15:00", "17:00")],
  ["明天9到10点开会", "开会", span("09:00", "10:00", "03-06")],
  ["下午3-5点 评审", "评审", span("15:00", "17:00")],
  ["今晚7-8点半 吃饭", "吃饭", span("19:00", "20:30")],
])("a bare hour begins or ends a range: %j", (text, title, found) => {
  const { tokens: _, ...parse } = parseTaskInput(text, today)
  expect(parse).toEqual({ title, ...found })
})

/**
 * Despite its name, `end` is the month and day on which the range starts. The range ends one day
 * later: "03-07" gives endDay 2026-03-08.
 */
const overnight = (time: string, endTime: string, end = "03-05") => ({
  date: { day: `2026-${end}`, time, endDay: addDays(`2026-${end}`, 1), endTime },
})

// "20:45-07:45" on Saturday 03-07 ends on 03-08, since 07:45 comes before 20:45. "9:00-5:00" is
// the exception and becomes 09:00 to 17:00 on one day. In "Sat 22:00 - Sun 06:00" the end names
// its own day, which withLaterEnd accepts only if it falls after the start day. The rows with an
// empty object merely look like dates or hours, such as "1/2片" or "一时半会", and must keep their full
// text.
test.each<[text: string, title: string, found: object]>([
  ["Night shift Saturday 20:45-07:45", "Night shift", overnight("20:45", "07:45", "03-07")],
  ["Shift 22-6:30", "Shift", overnight("22:00", "06:30")],
  ["Shift 10pm-6am", "Shift", overnight("22:00", "06:00")],
  ["夜班 周六 20:45到07:45", "夜班", overnight("20:45", "07:45", "03-07")],
  ["晚上10点到早上6点 值班", "值班", overnight("22:00", "06:00")],
  ["今晚八点到明早八点夜班", "夜班", overnight("20:00", "08:00")],
  ["On call Sat 22:00 - Sun 06:00", "On call", overnight("22:00", "06:00", "03-07")],
  ["Party tonight 11-12:30", "Party", overnight("23:00", "00:30")],
  ["Work 9:00-5:00", "Work", span("09:00", "17:00")],
  ["下午3:30-5:00 培训", "培训", span("15:30", "17:00")],
  ["早上九時至下午五時 上班", "上班", span("09:00", "17:00")],
  ["1/2片 阿司匹林", "1/2片 阿司匹林", {}],
  ["2.5 mg morphine", "2.5 mg morphine", {}],
  ["一时半会做不完", "一时半会做不完", {}],
  ["看长安十二时辰", "看长安十二时辰", {}],
  ["晚上8:30-7:30 夜班", "夜班", overnight("20:30", "07:30")],
])(
  "an end before the start is on the next day, except in office hours: %j",
  (text, title, found) => {
    const { tokens: _, ...parse } = parseTaskInput(text, today)
    expect(parse).toEqual({ title, ...found })
  },
)

// Reading just the known half of such a phrase would plan the wrong day: "every first saturday"
// taken as "saturday" would give 03-07 and leave "every first" in the title. "3-5点建议" is the
// counterpart of "下午3-5点 评审" above, where the same range is read as hours.
test.each([
  "Mow lawn every first saturday",
  "Mow lawn on the second saturday",
  "Report every quarter on monday",
  "3-5点建议",
])("what isn't understood as a whole stays in the title: %j", text => {
  // Tokens are compared here too, so nothing at all may have been understood. The title still goes
  // through collapseSpace when no phrase is found, so a new row should have no doubled or outer
  // blanks.
  expect(parseTaskInput(text, today)).toEqual({ title: text, tokens: [] })
})

/**
 * For a single time without an end, where endDay and endTime must both be missing.
 */
const at = (time: string, end = "03-05") => ({ date: { day: `2026-${end}`, time } })

// A day of the month that has passed moves on: "by the 2nd" gives 04-02, and "1.15号" gives
// 2027-01-15. A part of the day stands for an hour only if the title names none. "Sunday evening"
// becomes 20:00, but "Dinner tonight at 7" keeps "at 7" in the title and gets just the day,
// because saysHour matches there. In "Move the call from Friday 3pm to Monday 4pm" the word "Move"
// stops withLaterEnd from joining both into one range, so the second appointment stays in the
// title.
test.each<[text: string, title: string, found: object]>([
  ["2027年5月10日 续签护照", "续签护照", { date: { day: "2027-05-10" } }],
  ["2027/5/10 renew passport", "renew passport", { date: { day: "2027-05-10" } }],
  ["下週一 10:00 面試", "面試", at("10:00", "03-09")],
  [
    "Move the call from Friday 3pm to Monday 4pm",
    "Move the call to Monday 4pm",
    at("15:00", "03-06"),
  ],
  ["後天 3點 開會", "開會", at("03:00", "03-07")],
  ["兩天後 還書", "還書", day("03-07")],
  ["两周后复查牙齿", "复查牙齿", day("03-19")],
  ["下個星期三 看牙", "看牙", day("03-11")],
  ["下午3点钟开会", "开会", at("15:00")],
  ["明天15：00开会", "开会", at("15:00", "03-06")],
  ["明天下午3:30 面试", "面试", at("15:30", "03-06")],
  ["晚上 8点 看书", "看书", at("20:00")],
  ["明早 跑步", "跑步", at("09:00", "03-06")],
  ["今晚8点 看电影", "看电影", at("20:00")],
  ["明天一点开会", "开会", at("01:00", "03-06")],
  ["周五前交作业", "交作业", { deadline: { day: "2026-03-06" } }],
  ["明天，开会", "开会", day("03-06")],
  ["每周末 打扫", "打扫", { ...repeat("week", { weekdays: [5] }), ...day("03-07") }],
  ["每周一次 游泳", "游泳", { ...repeat("week"), ...day("03-05") }],
  ["每周一到周三 站会", "站会", { ...repeat("week", { weekdays: [0, 1, 2] }), ...day("03-09") }],
  ["每晚10点 睡觉", "睡觉", { ...repeat("day"), ...at("22:00") }],
  ["Pay rent every month", "Pay rent", { ...repeat("month"), ...day("03-05") }],
  ["Back up every 3 months", "Back up", { ...repeat("month", { every: 3 }), ...day("03-05") }],
  [
    "Water plants every Monday and Thursday",
    "Water plants",
    { ...repeat("week", { weekdays: [0, 3] }), ...day("03-05") },
  ],
  ["每周二、四健身", "健身", { ...repeat("week", { weekdays: [1, 3] }), ...day("03-05") }],
  ["每周一和周三 跑步", "跑步", { ...repeat("week", { weekdays: [0, 2] }), ...day("03-09") }],
  ["Lunch this Friday", "Lunch", day("03-06")],
  ["Gym sat", "Gym", day("03-07")],
  ["call dentist 3/10", "call dentist", day("03-10")],
  ["10点前到公司", "到公司", at("10:00")],
  ["Call Tom tomorrow morning", "Call Tom", at("09:00", "03-06")],
  ["Pay bill before Friday", "Pay bill", { deadline: { day: "2026-03-06" } }],
  ["Dentist March 12 at 2pm", "Dentist", at("14:00", "03-12")],
  ["Flight to Berlin 14 March 6:45am", "Flight to Berlin", at("06:45", "03-14")],
  ["Friday, March 13 dinner with Ann", "dinner with Ann", day("03-13")],
  ["Run 5k Saturday morning", "Run 5k", at("09:00", "03-07")],
  ["Call Tom Friday about the car", "Call Tom about the car", day("03-06")],
  ["Pay electricity bill by the 2nd", "Pay electricity bill", { deadline: { day: "2026-04-02" } }],
  [
    "Submit the report by Friday 5pm",
    "Submit the report",
    { ...at("17:00", "03-06"), deadline: { day: "2026-03-06" } },
  ],
  [
    "Meeting with accountant tomorrow 11-1pm",
    "Meeting with accountant",
    { date: { day: "2026-03-06", time: "11:00", endDay: "2026-03-06", endTime: "13:00" } },
  ],
  ["Call Tom tomorrow morning about the car", "Call Tom about the car", at("09:00", "03-06")],
  [
    "Take out the trash every Tuesday night",
    "Take out the trash",
    { ...repeat("week", { weekdays: [1] }), ...at("20:00", "03-10") },
  ],
  ["15号下午3点 面试", "面试", at("15:00", "03-15")],
  ["3号交房租", "交房租", day("04-03")],
  ["下個月31號 對帳", "下個月31號 對帳", {}],
  ["下個月3號繳電話費", "繳電話費", day("04-03")],
  ["明年5月10日 体检", "体检", { date: { day: "2027-05-10" } }],
  ["3月10日（周二）开会", "开会", day("03-10")],
  ["记得明天带伞", "记得带伞", day("03-06")],
  ["2026/12/31 前 用完年假", "用完年假", { deadline: { day: "2026-12-31" } }],
  ["每月底对账", "对账", { ...repeat("month", { monthDay: "last" }), ...day("03-31") }],
  ["今晚12点抢票", "12点抢票", day("03-05")],
  ["今晚看电影 8点半", "看电影", at("20:30")],
  ["Dinner at 7:30 tomorrow evening", "Dinner", at("19:30", "03-06")],
  ["Dinner tonight at 7", "Dinner at 7", day("03-05")],
  ["Call mom Sunday evening", "Call mom", at("20:00", "03-08")],
  ["Read 10 pages every night", "Read 10 pages", { ...repeat("day"), ...at("20:00") }],
  ["Buy milk tomorrow!", "Buy milk!", day("03-06")],
  ["Gare : billets tomorrow !", "Gare : billets !", day("03-06")],
  ["Pick up cake at 10:30 on Saturday", "Pick up cake", at("10:30", "03-07")],
  ["Do laundry this evening at 7:30", "Do laundry", at("19:30")],
  ["下午3点左右去取快递", "去取快递", at("15:00")],
  ["下午三點兩個人開會", "兩個人開會", at("15:00")],
  [
    "Put bins out every second Tuesday",
    "Put bins out",
    { ...repeat("week", { every: 2, weekdays: [1] }), ...day("03-10") },
  ],
  [
    "Water the cactus every two weeks",
    "Water the cactus",
    { ...repeat("week", { every: 2 }), ...day("03-05") },
  ],
  ["Dinner 7:30 Friday for 4 people", "Dinner for 4 people", at("07:30", "03-06")],
  ["Dentist - Friday 3pm", "Dentist", at("15:00", "03-06")],
  ["Call Dr. Sun tomorrow", "Call Dr. Sun", day("03-06")],
  ["明天下午 开会 3点", "下午 开会", at("15:00", "03-06")],
  ["論文 週五截止", "論文", { deadline: { day: "2026-03-06" } }],
  ["每個月的5號繳卡費", "繳卡費", { ...repeat("month", { monthDay: 5 }), ...day("03-05") }],
  ["Pay taxes (due April 15)", "Pay taxes", { deadline: { day: "2026-04-15" } }],
  ["tomorrow 3.10pm call Anna", "call Anna", at("15:10", "03-06")],
  ["Call Anna @ 3pm tmrw", "Call Anna", at("15:00", "03-06")],
  ["12月25晚上8点 聚餐", "聚餐", at("20:00", "12-25")],
  ["明天下午5点截止 报名", "报名", at("17:00", "03-06")],
  ["每月月底 对账", "对账", { ...repeat("month", { monthDay: "last" }), ...day("03-31") }],
  ["给Tom明天打电话", "给Tom 打电话", day("03-06")],
  ["每周三周六给花浇水", "给花浇水", { ...repeat("week", { weekdays: [2, 5] }), ...day("03-07") }],
  ["1.15号体检", "体检", { date: { day: "2027-01-15" } }],
  ["从明天开始每天跑步", "跑步", { ...repeat("day"), ...day("03-06") }],
  ["每月15号前交水费", "交水费", { ...repeat("month", { monthDay: 15 }), ...day("03-15") }],
  ["家长会，周五晚上六点半，带上成绩单", "家长会，带上成绩单", at("18:30", "03-06")],
  ["每周日起床跑步", "起床跑步", { ...repeat("week", { weekdays: [6] }), ...day("03-08") }],
  ["周二三点开会", "开会", at("03:00", "03-10")],
  ["每周一三点开会", "开会", { ...repeat("week", { weekdays: [0] }), ...at("03:00", "03-09") }],
  ["Lunch 12:30-1:30", "Lunch", span("12:30", "13:30")],
  ["Friday 9-10am standup", "standup", span("09:00", "10:00", "03-06")],
  ["Standup 9.30-10.30am", "Standup", span("09:30", "10:30")],
  [
    "Read https://news.com/2026/03/09/tea tomorrow",
    "Read https://news.com/2026/03/09/tea",
    day("03-06"),
  ],
  ["Vitamins every day in winter", "Vitamins in winter", { ...repeat("day"), ...day("03-05") }],
  ["School fair Friday 10-16", "School fair 10-16", day("03-06")],
  [
    "Clean every week on Mondays",
    "Clean",
    { ...repeat("week", { weekdays: [0] }), ...day("03-09") },
  ],
  [
    "Gym every Monday and every Thursday 7-8am",
    "Gym",
    { ...repeat("week", { weekdays: [0, 3] }), ...span("07:00", "08:00") },
  ],
  [
    "Pay nanny every month by the 28th",
    "Pay nanny",
    { ...repeat("month", { monthDay: 28 }), ...day("03-28") },
  ],
  ["Pick up prescription before 5pm", "Pick up prescription", at("17:00")],
])("understands %j", (text, title, found) => {
  // The expected day follows an order of precedence. A typed day comes first: "从明天开始每天跑步" starts
  // on 03-06. Next is the first day of the series, searched from the day before today so that
  // today counts: "每個月的5號" starts on 03-05. Last, a time alone takes the day of a deadline right
  // before it, as in "by Friday 5pm" with 03-06, or else today, as in "before 5pm".
  const { tokens, ...parse } = parseTaskInput(text, today)
  expect(parse).toEqual({ title, ...found })
})

// A day or time is left alone when the words around it need it. In "Move the meeting to Friday
// 3pm" the "to" keeps "Friday" in the title, and "3pm" then stays as well, because it stands
// beside a day that wasn't read and would otherwise be planned for today. The same holds for a day
// behind the time, as in "at 10:00 in two weeks". Quoted texts and web addresses are skipped
// whole, so a day inside them isn't seen.
test.each([
  "买一点水果",
  "早一点睡觉",
  "记下三点意见",
  "买2.5公斤苹果",
  "约3-4个人吃饭",
  "准备明天下午3点的会议",
  "整理上周五的笔记",
  "周一到周五 值班",
  "Clean the fridge",
  "Send money to Tom",
  "Call Monica",
  "Prepare tomorrow's slides",
  "Notes from last Friday",
  "Put on sun cream",
  "Read pages 10-12",
  "Update the app to 1.2.3",
  "Monday to Friday on call",
  "看《明天会更好》纪录片",
  'Read "Every day is a gift"',
  "看今日头条",
  "整理每月账单",
  "把會議改到週五",
  "Move the meeting to Friday",
  "Watch Monday Night Football",
  "2-3天内回复客户",
  "5-10 minutes of meditation",
  "7-11取貨",
  "Move the meeting to Friday 3pm",
  "Lunch with Jo Monday or Tuesday 1pm",
  "Take 2 pills at 8am and 8pm",
  "Ask Dave about the May 5 deadline",
  "Meet Jo on the 4th floor",
  "Get food for Friday dinner",
  "Call Tom next week at 3pm",
  "周末 3点 打球",
  "中秋節晚上8點賞月",
  "周六日加班",
  "坐5號線去機場",
  "中山路15号取件",
  "订明天晚上的餐厅",
  "后天是妈妈生日",
  "Order 2 pizzas for Friday 8pm",
  "Prepare Sunday roast",
  "Ask Tom if he is free Friday",
  "Tell Max the party is Saturday",
  "订明天去上海的高铁票",
  "抢周五晚上8点演唱会门票",
  "買週六要用的蛋糕",
  "告诉妈妈周五回家",
  "吃三天后停药",
  "每月15号和30号发工资",
  "把星期五的会议改到下周一",
  "会议改到下午3点",
  "每月第一个周一例会",
  "每月最后一个周五聚餐",
  "1.5版本发布",
  "8.5折优惠券用掉",
  "升級鴻蒙 4.2",
  "Monday.com login",
  "Pay €5.12 to Tom",
  "Read p. 10-12",
  "Gym Mon Wed Fri",
  "8-10号出差",
  "地铁2号口见安娜",
  "周3下午2点开会",
  "周二周四 健身 19:00",
  "Trip April 3rd to 10th",
  "Call Bob a week from Friday",
  "晚上八九点回家",
  "两三天后复查",
  "明后天去医院",
  "Tomorrow is Mom's birthday",
  "Holiday from April 3 to April 10",
  "Water plants Mon, Wed and Fri",
  "Doctor 12/3/2026 at 9:00",
  "Call Ben in 2 weeks 10:00",
  "Call Ben at 10:00 in two weeks",
  "Dentist 15.1. 14:30",
  "Dentist 15. Jan 14:30",
  "Dentist 15/1 14:30",
  "三个月后 10:00 复查",
  "半夜12点 关火",
  "Flu shot every year in October",
  "Choir every second Tuesday of the month",
  "Pay nanny every month on the 1st and 15th",
  "Mum's birthday every 3 March",
  "每年5月体检",
  "每月中旬对账",
  "家长会改在周四",
])("%j is a name", text => {
  // "周二周四 健身 19:00" depends on a late step. The time is read at first, then dropped along with its
  // token because several days stayed in the title. If the token remained, "19:00" would be cut
  // from the title although no date was set.
  expect(parseTaskInput(text, today)).toEqual({ title: text, tokens: [] })
})

// Positions refer to the text as typed, although the patterns run on the result of toPlainSigns.
// That conversion must therefore keep the length, or the title would be cut in the wrong places.
test("says where the phrases stand", () => {
  // `end` is exclusive and blanks belong to no token: "每周五" fills places 4 to 6, so it ends at 7,
  // and "15:00" begins at 8. Tokens come in the order of the text, which titleWithout relies on
  // when it joins the pieces between them.
  expect(parseTaskInput("写周报 每周五 15:00 !2", today).tokens).toEqual([
    { start: 4, end: 7, kind: "repeat" },
    { start: 8, end: 13, kind: "time" },
    { start: 14, end: 16, kind: "quadrant" },
  ])
})

// Both ends fall on 03-06, so the stored date names the day once, as "2026-03-06T15:00/17:00". The
// quadrant is stored as a list, and the contexts become the related objects.
test("what was typed replaces what the task would start from", () => {
  // One default clashes with the typed text and one doesn't. The defaults are spread first, so
  // "明天" replaces today's date while `other` passes through. Parts that weren't typed, here
  // deadline and repeat, add no key and so couldn't wipe out a default.
  const defaults = { [taskDateProperty.id]: today, other: "kept" }
  const parse = parseTaskInput("明天下午3点到5点 开会 !1", today)
  expect(taskPropertiesFromParse(parse, ["note"], defaults)).toEqual({
    other: "kept",
    [taskDateProperty.id]: "2026-03-06T15:00/17:00",
    [taskQuadrantProperty.id]: ["q1"],
    [taskRelatedProperty.id]: ["note"],
  })
})
