/*
 * Checks how tasks are sorted, put into the sections of a day and grouped by day, quadrant or
 * context. One shared set of tasks and a small log serve several tests, so a task added there can
 * change expected lists and counts in more than one of them. The clock stands at noon of `today`,
 * because the due date of a repeating task depends on the present time as well as on the day
 * passed in.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "../objects/builtinProperties.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import {
  daysLate,
  sortTasks,
  stampCompletion,
  type TaskLogEntry,
  type TaskQuadrant,
  type TaskStatus,
} from "./taskModel.ts"
import {
  contextGroups,
  dayPlan,
  lateWindowFilter,
  quadrantCells,
  sectionCount,
  tasksForView,
  todayBuckets,
  todayCount,
  toggleTargets,
  upcomingGroups,
} from "./taskSections.ts"

interface Fields {
  status?: TaskStatus
  quadrant?: TaskQuadrant
  date?: string
  deadline?: string
  completed?: string
  related?: string[]
  repeat?: object
}

/**
 * Counts up with each task, so a task written later is also newer. Expectations about ties rest on
 * this order.
 */
let clock = 0
/**
 * The id doubles as the title, which lets the expected lists name tasks in words. Status and
 * quadrant are stored as lists of one; a field left out stays as a key with the value undefined.
 */
const task = (id: string, fields: Fields = {}): ObjectRecord => {
  clock += 1
  const { status, quadrant, date, deadline, completed, related, repeat } = fields
  const properties = {
    [taskStatusProperty.id]: status && [status],
    [taskQuadrantProperty.id]: quadrant && [quadrant],
    [taskDateProperty.id]: date,
    [taskDeadlineProperty.id]: deadline,
    [taskCompletedProperty.id]: completed,
    [taskRelatedProperty.id]: related,
    [taskRepeatProperty.id]: repeat,
  }
  const times = { createdAt: clock, lastUpdated: clock }
  return { id, title: id, objectClassId: classIds.task, properties, ...times }
}
const ids = (tasks: readonly ObjectRecord[]) => tasks.map(({ id }) => id)
const today = "2026-05-17"

beforeAll(() => {
  // Just `Date` is faked, and timers keep running as usual. The time has no zone and is read as
  // local.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${today}T12:00`) })
})
afterAll(() => {
  vi.useRealTimers()
})

test("the order of tasks", () => {
  const tasks = [
    task("none"),
    task("dated", { date: "2026-05-01" }),
    task("next day", { deadline: "2026-05-18" }),
    task("untimed", { deadline: "2026-05-17" }),
    task("timed", { deadline: "2026-05-17T18:00" }),
    task("q4", { quadrant: "q4" }),
    task("q1", { quadrant: "q1" }),
    task("none, newer", { date: "broken" }),
  ]
  // Quadrants come before deadlines, and deadlines before a mere date. Within a day the timed
  // deadline precedes the untimed one. The unreadable date counts as none, so that task ranks by
  // its age.
  expect(ids(sortTasks(tasks))).toEqual([
    "q1",
    "q4",
    "timed",
    "untimed",
    "next day",
    "dated",
    "none",
    "none, newer",
  ])
})

/**
 * The names tell what each task stands for. "late by 9" counts from the end of its range, the 8th,
 * and "range" is still running today. "repeated" already bears tomorrow's date, so its completion
 * today is known from the log alone.
 */
const tasks = [
  task("planned", { status: "next", date: today }),
  task("range", { date: "2026-05-16/2026-05-18" }),
  task("waiting", { status: "waiting", date: today }),
  task("waiting, due", { status: "waiting", deadline: today }),
  task("waiting, past", { status: "waiting", date: "2026-05-01" }),
  task("doing, past", { status: "doing", date: "2026-05-01" }),
  task("doing, overdue", { status: "doing", deadline: "2026-05-16" }),
  task("late by 9", { date: "2026-05-01/2026-05-08" }),
  task("late by 2", { date: "2026-05-15" }),
  task("repeated", { date: "2026-05-18", repeat: { unit: "day" } }),
  task("tonight", { date: `${today}T22:00`, repeat: { unit: "day" } }),
  task("done late", { status: "done", completed: `${today}T21:00` }),
  task("dropped", { status: "dropped", completed: `${today}T07:00`, date: today }),
  task("done before", { status: "done", completed: "2026-05-16T07:00" }),
  task("two days", { date: "2026-05-20", deadline: "2026-05-19" }),
  task("someday", { status: "someday", date: "2026-05-20" }),
  task("idea"),
]
const entry = { id: "e", taskId: "repeated", day: today, action: "done", at: `${today}T09:00` }
/**
 * The skip and the older entry must not put "planned" among the done. The entry for "tonight" was
 * written today but belongs to the 16th, so the task stays in today's list and isn't shown as done
 * too.
 */
const log = [
  { ...entry, id: "s", taskId: "planned", action: "skip" },
  entry,
  // Last night's was ticked after midnight.
  { ...entry, id: "n", taskId: "tonight", day: "2026-05-16", at: `${today}T00:01` },
  { ...entry, id: "old", taskId: "planned", day: "2026-05-16", at: "2026-05-16T08:00" },
] as TaskLogEntry[]

test("a day's tasks fall into one bucket each", () => {
  const buckets = todayBuckets(tasks, today, log)
  // Work in progress with a past date is listed as doing, not late, and a waiting task with a past
  // date appears nowhere. Done tasks run from the latest time to the earliest: 21:00, 09:00,
  // 07:00.
  expect(
    Object.fromEntries(Object.entries(buckets).map(([name, list]) => [name, ids(list)])),
  ).toEqual({
    overdue: ["doing, overdue"],
    late: ["late by 2", "late by 9"],
    doing: ["doing, past"],
    today: ["waiting, due", "range", "tonight", "planned"],
    done: ["done late", "repeated", "dropped"],
  })
  expect(lateWindowFilter(buckets.late, today, "7")).toMatchObject({ earlier: 1 })
  // 1 overdue, 2 late, 1 doing and 4 for today make 8; done ones don't count. A window of 3 days
  // leaves out the task that is 9 days late, which gives 7.
  expect([todayCount(buckets), todayCount(buckets, today, "3")]).toEqual([8, 7])
  expect(sectionCount(tasks, "today", today, log)).toBe(8)
  // With equal minutes of completion the newer task comes first.
  const sameMinute = { status: "done", completed: `${today}T08:00` } as const
  const ticked = [task("first", sameMinute), task("then", sameMinute)]
  expect(ids(todayBuckets(ticked, today, []).done)).toEqual(["then", "first"])
})

test("a repeating task that was missed is as late as the latest of its days", () => {
  const daily = { unit: "day" }
  const weekly = { unit: "week" }
  // Today is a Sunday, at noon. The evening watering of today is still ahead, so yesterday's
  // counts and is 1 day late. Both Monday series last fell on the 11th, 6 days ago, however long
  // they have run. The weekend began on Saturday but lasts through today, so it isn't late. A week
  // after the 1st leads to the 8th and the 15th, 2 days ago.
  const cases: [name: string, date: string, repeat: object, late: number][] = [
    ["watered each morning", "2026-05-08T07:00", daily, 0],
    ["watered each evening", "2026-05-08T20:00", daily, 1],
    ["weekly since Monday", "2026-05-11", weekly, 6],
    ["weekly since Monday three weeks ago", "2026-04-27", weekly, 6],
    ["weekly on Sundays", "2026-04-26", weekly, 0],
    ["a weekend every week", "2026-04-25/2026-04-26", weekly, 0],
    ["a week after it was done", "2026-05-01", { ...weekly, basis: "completion" }, 2],
    ["over since the 10th", "2026-05-03", { ...weekly, until: "2026-05-10" }, 7],
  ]
  for (const [name, date, repeat, late] of cases) {
    const missed = task(name, { date, repeat })
    const buckets = todayBuckets([missed], today, [])
    expect(ids(late ? buckets.late : buckets.today), name).toEqual([name])
    if (late) expect(daysLate(missed, today), name).toBe(late)
    // A missed task shows up once, today, and not again on the days to come.
    expect(upcomingGroups([missed], today), name).toEqual([])
    expect(dayPlan([missed], "2026-05-18").planned, name).toEqual([])
  }
})

test("upcoming days and sections", () => {
  // "two days" is listed once, on the earlier of its deadline and its date. "someday" has a date
  // as well but stays out.
  expect(upcomingGroups(tasks, today).map(group => [group.day, ids(group.tasks)])).toEqual([
    ["2026-05-18", ["repeated"]],
    ["2026-05-19", ["two days"]],
  ])
  expect(ids(tasksForView(tasks, "inbox"))).toEqual(["idea"])
  expect(ids(tasksForView(tasks, "done"))).toEqual(["done late", "dropped", "done before"])
  expect(ids(tasksForView(tasks, "quadrant"))).not.toContain("someday")
  // Closed tasks come last in the full list. Sorting the ids leaves their order among themselves
  // open.
  expect(ids(tasksForView(tasks, "all").slice(-3)).sort()).toEqual([
    "done before",
    "done late",
    "dropped",
  ])
  expect(ids(quadrantCells([...tasks, task("q", { quadrant: "q2" })]).cells.q2)).toEqual(["q"])
})

test("contexts are live related objects", () => {
  const object = (id: string, title: string, deletedAt?: number) => ({
    ...task(id),
    id,
    title,
    ...(deletedAt && { deletedAt }),
  })
  const objects = new Map(
    [object("b", "Week 10"), object("a", "Week 2"), object("x", "", 1)].map(o => [o.id, o]),
  )
  // "Week 2" comes before "Week 10", so numbers in titles are compared as numbers. A task with two
  // contexts is in both groups. The second task relates to a deleted object and an unknown one,
  // which leaves it in the group without a context.
  const groups = contextGroups(
    [
      task("1", { related: ["b", "a"] }),
      task("2", { related: ["x", "?"] }),
      task("3", { related: ["b"] }),
    ],
    objects,
  )
  expect(groups.map(group => [group.id, ids(group.tasks)])).toEqual([
    ["a", ["1"]],
    ["b", ["1", "3"]],
    [null, ["2"]],
  ])
})

test("the time of completion follows the status", () => {
  const status = taskStatusProperty.id
  const completed = taskCompletedProperty.id
  const now = "2026-05-17T12:00"
  const done = { [status]: ["done"], [completed]: "2026-05-01T08:00" }
  // Finishing sets the time, going from done to dropped keeps the first one, and reopening removes
  // it.
  expect(stampCompletion({}, { [status]: ["done"] }, now)).toEqual({
    [status]: ["done"],
    [completed]: now,
  })
  expect(stampCompletion(done, { ...done, [status]: ["dropped"] }, now)[completed]).toBe(
    done[completed],
  )
  expect(stampCompletion(done, { ...done, [status]: ["next"] }, now)).toEqual({
    [status]: ["next"],
  })
  // The result holds positions. In a mixed selection just the unticked ones change, here index 1;
  // when all are ticked, all are turned back.
  expect([
    toggleTargets([true, false, true]),
    toggleTargets([true, true]),
    toggleTargets([]),
  ]).toEqual([[1], [0, 1], []])
})
