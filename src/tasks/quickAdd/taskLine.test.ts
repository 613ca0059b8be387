/*
 * Runs typed task lines through parseTaskInput and compares the title that is left with the day,
 * time, repeat, deadline and quadrant that were read. The cases stand in tables of text, title and
 * found values, and small helpers build those values against one fixed day. Most tables go through
 * a helper that drops the token positions, while lines that must stay plain text are compared with
 * their empty token list. The end of the file covers the positions themselves and the step from a
 * parse to the properties of a task.
 */
import { expect, test } from "vitest"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
} from "#model/objects/builtinProperties.ts"
import { parseTaskInput, taskPropertiesFromParse } from "./taskLine.ts"

/**
 * All expected days are counted from here, so the results don't depend on the day of the run. With
 * Monday as 0 this is weekday 3: "every monday" is (0 - 3 + 7) % 7 = 4 days ahead, 03-09, while
 * "本周一" is 0 - 3 = -3 days, 03-02, although that is past.
 */
const today = "2026-03-05" // a Thursday

/**
 * Takes month and day only, as the year is fixed to 2026. Cases that roll over into 2027 write out
 * their object instead.
 */
const day = (end: string) => ({ date: { day: `2026-${end}` } })
const at = (time: string, end = "03-05") => ({ date: { day: `2026-${end}`, time } })
/**
 * Start and end share one day, so a span past midnight can't be written with this helper.
 */
const span = (time: string, endTime: string, end = "03-05") => ({
  date: { day: `2026-${end}`, time, endDay: `2026-${end}`, endTime },
})
/**
 * A deadline has a day but no time. An hour typed with it is expected under date.
 */
const due = (end: string) => ({ deadline: { day: `2026-${end}` } })
/**
 * The extra fields are spread last, so a case can replace the interval or the basis, as { every: 2
 * } does.
 */
const repeat = (unit: string, more: object = {}) => ({
  repeat: { unit, every: 1, basis: "calendar", ...more },
})

type Case = [text: string, title: string, found: object]

/**
 * The region is fixed because it decides how "3/10" is read: March 10 here, October 3 under
 * "en-GB". The false lets phrases be read at all.
 */
const read = (text: string, locale = "en-US") => {
  // toEqual would fail on the extra tokens, so they are taken out and a case needs to state only
  // title and values.
  const { tokens: _, ...parse } = parseTaskInput(text, today, false, locale)
  return parse
}

// Phrases that name no real day stay in the title, like "2026-02-30" and "2-29". In "9点到5点" the
// end would lie before the start, so only 9:00 is read and "到5点" remains as text.
test.each<Case>([
  ["明天下午3点开会", "开会", at("15:00", "03-06")],
  [
    "写周报 每周五 !2",
    "写周报",
    { ...repeat("week", { weekdays: [4] }), ...day("03-06"), quadrant: "q2" },
  ],
  ["交报告 截止3月10日 !1", "交报告", { ...due("03-10"), quadrant: "q1" }],
  ["明天 截止周五 写方案", "写方案", { ...day("03-06"), ...due("03-06") }],
  ["下午3点到5点 评审", "评审", span("15:00", "17:00")],
  ["9点到5点 值班", "到5点 值班", at("09:00")],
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
  ["每两周 周五 例会", "例会", { ...repeat("week", { every: 2, weekdays: [4] }), ...day("03-06") }],
  ["每月最后一天 对账", "对账", { ...repeat("month", { monthDay: "last" }), ...day("03-31") }],
  [
    "完成后每3天 浇花",
    "浇花",
    { ...repeat("day", { every: 3, basis: "completion" }), ...day("03-05") },
  ],
  ["每0周一 例会", "例会", { ...repeat("week", { every: 0, weekdays: [0] }), ...day("03-09") }],
  ["本周一 回顾", "回顾", day("03-02")],
  ["今晚上线新版本", "上线新版本", day("03-05")],
  ["下下周三 出差", "出差", day("03-18")],
  ["三点一刻 开会", "开会", at("03:15")],
  ["3:30pm call plumber", "call plumber", at("15:30")],
  ["call plumber 3pm-5pm", "call plumber", span("15:00", "17:00")],
  ["next friday lunch", "lunch", day("03-13")],
  ["every monday gym", "gym", { ...repeat("week", { weekdays: [0] }), ...day("03-09") }],
  ["every fri report", "report", { ...repeat("week", { weekdays: [4] }), ...day("03-06") }],
  ["due tomorrow submit form", "submit form", due("03-06")],
  ["due 3pm report", "due report", at("15:00")],
  ["Monthly report", "Monthly report", {}],
  ["buy 2.5 kg apples", "buy 2.5 kg apples", {}],
  ["2026-02-30 ghost", "2026-02-30 ghost", {}],
  ["2-29 party", "2-29 party", {}],
  ["!1 !2 两个象限", "!2 两个象限", { quadrant: "q1" }],
  ["abc!3 def", "abc def", { quadrant: "q3" }],
  ["  ", "", {}],
])("reads %j", (text, title, found) => {
  expect(read(text)).toEqual({ title, ...found })
  // With true as the third argument the same line is left unread: the title is just the trimmed
  // text, and no tokens are found.
  expect(parseTaskInput(text, today, true)).toEqual({ title: text.trim(), tokens: [] })
})

// Days without a year move on if they are past: "3号" becomes 04-03 and "1.15号" falls in 2027.
// "下個月31號" is cut to the last day of April, 04-30. In "每周一三点" the 三 stands before 点, so it is the
// hour and not a second weekday, and in "每周一次" the 一 is a count and not Monday.
test.each<Case>([
  // Days
  ["15:00 本周总结", "本周总结", at("15:00")],
  ["2027年5月10日 续签护照", "续签护照", { date: { day: "2027-05-10" } }],
  ["2027/5/10 renew passport", "renew passport", { date: { day: "2027-05-10" } }],
  ["12.3.2026 hearing", "hearing", day("03-12")],
  ["Pick up 3/12/26 order", "Pick up order", day("03-12")],
  ["明年5月10日 体检", "体检", { date: { day: "2027-05-10" } }],
  ["1.15号体检", "体检", { date: { day: "2027-01-15" } }],
  ["Dentist March 12 at 2pm", "Dentist", at("14:00", "03-12")],
  ["Flight to Berlin 14 March 6:45am", "Flight to Berlin", at("06:45", "03-14")],
  ["3号交房租", "交房租", day("04-03")],
  ["下個月31號 對帳", "對帳", day("04-30")],
  ["兩天後 還書", "還書", day("03-07")],
  ["两周后复查牙齿", "复查牙齿", day("03-19")],
  ["下個星期三 看牙", "看牙", day("03-11")],
  ["Lunch this Friday", "Lunch", day("03-06")],
  ["Call Anna @ 3pm tmrw", "Call Anna", at("15:00", "03-06")],
  // A day that is named twice
  ["Friday, March 13 dinner with Ann", "dinner with Ann", day("03-13")],
  ["3月10日（周二）开会", "开会", day("03-10")],
  ["3/13(五) 下午兩點 開會", "開會", at("14:00", "03-13")],
  ["Thursday 9-10 standup", "9-10 standup", day("03-05")],
  // Times
  ["二十一点半 关灯", "关灯", at("21:30")],
  ["晚间七点半 散步", "散步", at("19:30")],
  ["夜裡11點 洗衣服", "洗衣服", at("23:00")],
  ["明天15：00开会", "开会", at("15:00", "03-06")],
  ["下午三點兩個人開會", "兩個人開會", at("15:00")],
  ["tomorrow 3.10pm call Anna", "call Anna", at("15:10", "03-06")],
  ["明天一点开会", "开会", at("01:00", "03-06")],
  ["下午一点 开会", "开会", at("13:00")],
  ["3pm to 5pm workshop", "workshop", span("15:00", "17:00")],
  ["Friday 9-10am standup", "standup", span("09:00", "10:00", "03-06")],
  ["Meeting tomorrow 11-1pm", "Meeting", span("11:00", "13:00", "03-06")],
  ["Lunch 12:30-1:30", "Lunch", span("12:30", "13:30")],
  ["下午3-5点 评审", "评审", span("15:00", "17:00")],
  // Repeats
  ["Gym every mon/wed/fri", "Gym", { ...repeat("week", { weekdays: [0, 2, 4] }), ...day("03-06") }],
  ["每周一到周三 站会", "站会", { ...repeat("week", { weekdays: [0, 1, 2] }), ...day("03-09") }],
  ["每周二、四健身", "健身", { ...repeat("week", { weekdays: [1, 3] }), ...day("03-05") }],
  ["每周一三点开会", "开会", { ...repeat("week", { weekdays: [0] }), ...at("03:00", "03-09") }],
  ["每周一次 游泳", "游泳", { ...repeat("week"), ...day("03-05") }],
  ["每周末 打扫", "打扫", { ...repeat("week", { weekdays: [5] }), ...day("03-07") }],
  ["每個月的5號繳卡費", "繳卡費", { ...repeat("month", { monthDay: 5 }), ...day("03-05") }],
  ["Back up every 3 months", "Back up", { ...repeat("month", { every: 3 }), ...day("03-05") }],
  [
    "Pay rent every 3 months on the 30th",
    "Pay rent",
    { ...repeat("month", { every: 3, monthDay: 30 }), ...day("03-30") },
  ],
  [
    "Turn the compost every two weeks on Monday",
    "Turn the compost",
    { ...repeat("week", { every: 2, weekdays: [0] }), ...day("03-09") },
  ],
  [
    "Put bins out every second Tuesday",
    "Put bins out",
    { ...repeat("week", { every: 2, weekdays: [1] }), ...day("03-10") },
  ],
])("knows the words of %j", (text, title, found) => {
  expect(read(text)).toEqual({ title, ...found })
})

// "before 5pm" alone gives no deadline, only 17:00 today. With a day beside the hour both are set:
// "by Friday 5pm" plans 03-06 at 17:00 and is due on 03-06.
test.each<Case>([
  ["论文修改周五前交", "论文修改交", due("03-06")],
  ["論文 週五截止", "論文", due("03-06")],
  ["2026/12/31 前 用完年假", "用完年假", due("12-31")],
  ["Pay bill before Friday", "Pay bill", due("03-06")],
  ["Pay taxes (due April 15)", "Pay taxes", due("04-15")],
  [
    "Submit the report by Friday 5pm",
    "Submit the report",
    { ...at("17:00", "03-06"), ...due("03-06") },
  ],
  ["周五下午5点前交报告", "交报告", { ...at("17:00", "03-06"), ...due("03-06") }],
  ["10点前到公司", "到公司", at("10:00")],
  ["Call Ann before 5pm", "Call Ann", at("17:00")],
])("a deadline is a day, and its hour is planned: %j", (text, title, found) => {
  expect(read(text)).toEqual({ title, ...found })
})

// The part of the day may stand apart from the hour and still shifts it: "tonight" turns 7:30 into
// 19:30. For "今晚12点" the evening makes 12 into hour 24, which is 00:00 on the next day, 03-06.
// Without an hour, "下午" stays in the title, but "tonight" leaves it because it also names a day.
test.each<Case>([
  ["tonight at 7:30 dinner", "dinner", at("19:30")],
  ["今晚看电影 8点半", "看电影", at("20:30")],
  ["Dinner at 7:30 tomorrow evening", "Dinner", at("19:30", "03-06")],
  ["明天下午 开会 3点", "开会", at("15:00", "03-06")],
  ["Dinner tonight 7-8:30", "Dinner", span("19:00", "20:30")],
  ["每晚10点 睡觉", "睡觉", { ...repeat("day"), ...at("22:00") }],
  ["今晚12点 抢票", "抢票", at("00:00", "03-06")],
  ["下午3点开会 晚上聚餐", "开会 晚上聚餐", at("15:00")],
  ["Night shift Saturday 20:45", "Night shift", at("20:45", "03-07")],
  ["明天晚八点 吃饭", "吃饭", at("20:00", "03-06")],
  // Without an hour
  ["上午写报告 明天下午开会", "上午写报告下午开会", day("03-06")],
  ["Dinner tonight", "Dinner", day("03-05")],
  ["明天上午 开会", "上午 开会", day("03-06")],
])("a part of the day belongs to the hour: %j", (text, title, found) => {
  expect(read(text)).toEqual({ title, ...found })
})

// Spaces and punctuation around the phrase are mended too. A gap between Chinese words closes, but
// "给Tom明天打电话" gains a space after the Latin name.
test.each<Case>([
  ["Meeting tomorrow, 5th floor", "Meeting, 5th floor", day("03-06")],
  ["周五PPT", "PPT", day("03-06")],
  ["给Tom明天打电话", "给Tom 打电话", day("03-06")],
  ["家长会，周五晚上六点半，带上成绩单", "家长会，带上成绩单", at("18:30", "03-06")],
  ["写报告 明天 给王敏", "写报告给王敏", day("03-06")],
  ["Dentist - Friday 3pm", "Dentist", at("15:00", "03-06")],
  ["Buy milk tomorrow!", "Buy milk!", day("03-06")],
  ["明天：开会", "开会", day("03-06")],
  [
    "Read https://news.com/2026/03/09/tea tomorrow",
    "Read https://news.com/2026/03/09/tea",
    day("03-06"),
  ],
  // Only the first one counts.
  ["Gym Mon Wed 8am", "Gym Wed 8am", day("03-09")],
  ["Take a pill 8am and 8pm", "Take a pill and 8pm", at("08:00")],
  [
    "Move the call from Friday 3pm to Monday 4pm",
    "Move the call to Monday 4pm",
    at("15:00", "03-06"),
  ],
])("a phrase leaves the title as if it had never been there: %j", (text, title, found) => {
  expect(read(text)).toEqual({ title, ...found })
})

test.each([
  // Within a word or number
  "Call Monica",
  "Monday.com login",
  "buy 3 amps",
  "Update node 1.2.3",
  "Shift 22-6:30",
  // An amount or a name
  "Read pages 10-12",
  "5-10 minutes of meditation",
  "Call Ann at 9.30",
  "2-3天内回复客户",
  "8-10号出差",
  "Find the 5th element",
  "修改第三点",
  "第3号文件归档",
  "买一点水果",
  "早一点睡觉",
  "一时半会做不完",
  // Behind a joining word, and before "'s" and "的"
  "Move the dentist to Friday",
  "Order 2 pizzas for Friday 8pm",
  "Rent the car until 3/10",
  "改到周五",
  "会议改到下午3点",
  "Prepare slides for the Friday meeting",
  "Wed–Fri conference",
  "Buy sun-dried tomatoes",
  "Trip from Monday to Wednesday",
  "周一到周三出差",
  "1月20日-22日 出差",
  "Trip Monday - Wednesday",
  "3号到5号出差",
  "3/10-3/12 holiday",
  "15日内提交答辩状",
  "Prepare tomorrow's slides",
  "准备明天下午3点的会议",
  "整理上周五的笔记",
])("%j is only text", text => {
  // The title must equal the whole text, so even a phrase that is read without giving a value
  // would fail here.
  expect(parseTaskInput(text, today)).toEqual({ title: text, tokens: [] })
})

// "3-10", "3.10" and "the 10th" are weak phrases that could be amounts or names. They count here
// because of "on", "by" or "在" before them, or the time beside them.
test.each([
  ["on 3-10 call", "03-10"],
  ["by 3.10 call", "03-10"],
  ["在3.10 call", "03-10"],
  ["by the 10th call", "03-10"],
  ["3.10 15:00 call", "03-10"],
])("%j has a day beside a phrase or behind a word for one", (text, end) => {
  // "by" gives a deadline and the other lines give a date, so whichever is there supplies the day.
  const { title, date, deadline } = read(text)
  expect({ title, day: (date ?? deadline)?.day }).toEqual({ title: "call", day: `2026-${end}` })
})

// Only the order of bare numbers depends on the region. "3.2." with its closing dot is day before
// month everywhere, and as 3 February is past it moves to 2027. "12月6日" names its month.
test.each([
  ["12/6", "2026-12-06", "2026-06-12"],
  ["12/6/2027", "2027-12-06", "2027-06-12"],
  ["on 12-6", "2026-12-06", "2026-06-12"],
  ["due 3.2.", "2027-02-03", "2027-02-03"],
  ["12月6日", "2026-12-06", "2026-12-06"],
])("%j stands in the order of the region", (text, american, british) => {
  // The order matters, as the expected list is American, American, British: "zh-CN" also puts the
  // month before the day.
  const days = ["en-US", "zh-CN", "en-GB"].map(locale => {
    const { date, deadline } = read(text, locale)
    return (date ?? deadline)?.day
  })
  expect(days).toEqual([american, american, british])
})

test("says where the phrases stand", () => {
  // Start is the index of the first letter and end the one after the last, so "每周五" is 4 to 7. The
  // words that belong to a phrase are inside its token, such as "下午" and "by".
  expect(parseTaskInput("写周报 每周五 下午3点 !2 by 3/10", today).tokens).toEqual([
    { start: 4, end: 7, kind: "repeat" },
    { start: 8, end: 12, kind: "time" },
    { start: 13, end: 15, kind: "quadrant" },
    { start: 16, end: 23, kind: "deadline" },
  ])
})

test("what was typed replaces what the task would start from", () => {
  // Both calls below get this same object, so the second would show it if the first had written
  // into it.
  const defaults = { [taskDateProperty.id]: today, other: "kept" }
  const parse = parseTaskInput("明天下午3点到5点 开会 !1", today)
  // A span within one day is stored as one string, with the day written once. The quadrant and the
  // related notes are lists.
  expect(taskPropertiesFromParse(parse, ["note"], defaults)).toEqual({
    other: "kept",
    [taskDateProperty.id]: "2026-03-06T15:00/17:00",
    [taskQuadrantProperty.id]: ["q1"],
    [taskRelatedProperty.id]: ["note"],
  })
  const deadline = parseTaskInput("报告 周五前", today)
  // A typed deadline also removes the day that the defaults had planned, and an empty context adds
  // no related notes.
  expect(taskPropertiesFromParse(deadline, [], defaults)).toEqual({
    other: "kept",
    [taskDeadlineProperty.id]: "2026-03-06",
  })
})
