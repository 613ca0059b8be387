/*
 * Runs the task actions on test devices and compares what the stores hold afterwards: the
 * properties of the tasks, the log of occurrences and the steps that can be undone. The tests
 * create their own tasks, press the checkbox through `toggle` or call an action directly, and then
 * read the tasks anew. Most dates count from the real today, so that the expected moves hold on
 * whichever day the tests run. Undoing a logged step and syncing finish after the calls that start
 * them, so the tests wait for the stores there.
 */
import { expect, test } from "vitest"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import type { Toast } from "#shared/lib/toasts.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices } = testDevices()

const daily = { unit: "day", every: 1, basis: "calendar" }
const day = (n: number) => addDays(todayString(), n)

interface Dates {
  readonly date?: string
  readonly deadline?: string
  readonly repeat?: object
}

const createTask = async ({ data }: TestClient, title: string, dates: Dates) => {
  const { made } = await data.createTitled(title, classIds.task, {
    [taskDateProperty.id]: dates.date,
    [taskDeadlineProperty.id]: dates.deadline,
    [taskRepeatProperty.id]: dates.repeat,
  })
  return made!.id
}

const taskIn = ({ data }: TestClient, id: string) => data.outlineStore.getState().objects.get(id)!

const datesOf = (client: TestClient, id: string) => {
  const { properties } = taskIn(client, id)
  return [taskDateProperty, taskDeadlineProperty].map(property => properties[property.id])
}

/**
 * The day is the one for which the occurrence was planned, not the one on which it was ticked.
 */
const logOf = ({ data }: TestClient) =>
  data.taskLogStore.getState().entries.map(({ day: planned, action }) => [planned, action])

/**
 * The same press ticks or unticks, depending on the task. In the daily series here, one dated
 * today is completed, and one that has moved on to tomorrow goes back.
 */
const toggle = (client: TestClient, id: string) => client.data.toggleTasks([taskIn(client, id)])

test("a repeating task moves on with each tick, and back when it is taken back", async () => {
  const client = await openDevice()
  const { data } = client
  const id = await createTask(client, "Water", {
    date: `${day(-2)}T00:00/01:00`,
    deadline: day(0),
    repeat: daily,
  })
  const before = datesOf(client, id)
  // The second press comes while the first one still waits for the database.
  await Promise.all([toggle(client, id), toggle(client, id)])
  // The date moves three days, from two days ago to tomorrow, and the deadline moves by the same
  // three, from today to day 3.
  const after = [`${day(1)}T00:00/01:00`, day(3)]
  expect(datesOf(client, id)).toEqual(after)
  expect(logOf(client)).toEqual([[day(-2), "done"]])
  await toggle(client, id)
  expect([datesOf(client, id), logOf(client)]).toEqual([before, []])
  // Undo first takes back the unticking, and then the tick.
  for (const [steps, dates, entries] of [
    [2, after, 1],
    [1, before, 0],
  ] as const) {
    // Creation, tick and untick make three steps, as the ignored press adds none. The stack thus
    // shrinks to 2 and then to 1, and its length tells when the undo has finished.
    data.undo()
    await waitUntil(async () => data.outlineStore.getState().undoStack.length === steps)
    expect([datesOf(client, id), logOf(client).length]).toEqual([dates, entries])
  }
  await data.loadTaskLog()
  expect(logOf(client)).toEqual([])
})

test("last night's task that is ticked after midnight leaves tonight's open", async () => {
  const client = await openDevice()
  const id = await createTask(client, "Lock up", { date: `${day(-1)}T23:59`, repeat: daily })
  // Yesterday's occurrence moves on to today, whereas the one two days late in the test above went
  // to tomorrow. completeRepeatingTask hands advanceRepeat just the days, so 23:59 plays no part
  // in that choice.
  await toggle(client, id)
  expect(datesOf(client, id)[0]).toBe(`${day(0)}T23:59`)
  await toggle(client, id)
  expect(datesOf(client, id)[0]).toBe(`${day(1)}T23:59`)
  expect(logOf(client)).toEqual([
    [day(-1), "done"],
    [day(0), "done"],
  ])
})

test("undoing takes back what one press did to the tasks, with the times that they had", async () => {
  const client = await openDevice()
  const { data } = client
  const ids = [await createTask(client, "Letter", {}), await createTask(client, "Parcel", {})]
  const toggleAll = () => data.toggleTasks(ids.map(id => taskIn(client, id)))
  const states = () =>
    ids.map(id => {
      const { properties } = taskIn(client, id)
      return [taskStatusProperty, taskCompletedProperty].map(({ id: key }) => properties[key])
    })
  const steps = () => data.outlineStore.getState().undoStack.length
  await toggleAll()
  // A time far from now shows whether undoing restores the stored value or stamps a new one.
  const completed = "2026-01-02T10:00"
  for (const id of ids)
    await data.setTaskProperty(taskIn(client, id), taskCompletedProperty.id, completed)
  const done = states()
  expect(done).toEqual(Array(2).fill([["done"], completed]))
  await toggleAll()
  const open = Array(2).fill([[], undefined])
  const count = steps()
  expect(states()).toEqual(open)
  data.undo()
  expect([states(), steps()]).toEqual([done, count - 1])
  data.redo()
  expect([states(), steps()]).toEqual([open, count])
})

test("a series with a number of times ends with the last completion, not with a skip", async () => {
  const client = await openDevice()
  const { data } = client
  // Without a date the first occurrence counts as today's, which is why the log below starts at
  // day 0.
  const id = await createTask(client, "Course", { repeat: { ...daily, count: 2 } })
  await data.completeRepeatingTask({ id })
  // The skip moves the date from day 1 to day 2 but does not use up one of the two times.
  await data.completeRepeatingTask({ id }, true)
  expect(taskIn(client, id).properties[taskStatusProperty.id] ?? []).toEqual([])
  await data.completeRepeatingTask({ id })
  // After the second completion there is no next day, so the step sets the status and leaves the
  // date at day 2.
  expect(taskIn(client, id).properties[taskStatusProperty.id]).toEqual(["done"])
  expect(logOf(client)).toEqual([
    [day(0), "done"],
    [day(1), "skip"],
    [day(2), "done"],
  ])
  const completed = "2026-01-02T10:00"
  await data.setTaskProperty(taskIn(client, id), taskCompletedProperty.id, completed)
  const state = () => {
    const { properties } = taskIn(client, id)
    const values = [taskStatusProperty, taskCompletedProperty].map(({ id: key }) => properties[key])
    return [...values, logOf(client).length]
  }
  const ended = state()
  // One press removes the completion and opens the task. Undoing that is one step, which restores both.
  await toggle(client, id)
  // The day of the entry equals the task's date, day 2, so no date has to move. The status is
  // cleared and the log falls from three entries to two.
  expect(state()).toEqual([[], undefined, 2])
  data.undo()
  await waitUntil(async () => logOf(client).length === 3 && state()[1] !== undefined)
  expect(state()).toEqual(ended)
})

test("a repeating task that ends by its status says so and can go on, its ticks have another message", async () => {
  const client = await openDevice()
  const { data } = client
  const shown: Toast[] = []
  data.setToaster({ show: toast => shown.push(toast), dismiss: () => {} })
  const id = await createTask(client, "Water", { date: day(0), repeat: daily })
  await toggle(client, id)
  expect(shown.map(({ text }) => text)).toEqual(["已完成，下一次：明天"])
  const status = () => taskIn(client, id).properties[taskStatusProperty.id]
  await data.updateObjectFields(id, { properties: { [taskStatusProperty.id]: ["done"] } })
  expect(shown[1]!.text).toBe("“Water”已结束，不再重复")
  shown[1]!.action!.run()
  // The status had never been set, so going on restores undefined and not an empty list. The count
  // of two shows that this brings no further toast.
  expect([status(), shown.length]).toEqual([undefined, 2])
})

test("the tick and the new date are written together", async () => {
  const client = await openDevice()
  const id = await createTask(client, "Water", { date: day(0), repeat: daily })
  // The creation must leave the upload queue first, or its edits would be counted below.
  await waitUntil(async () => (await client.data.pendingChangeCount()) === 0)
  client.goOffline()
  await toggle(client, id)
  const queued = await client.data.syncDatabase.getAll(
    "SELECT count(DISTINCT tx_id) AS transactions, count(*) AS edits FROM ps_crud",
  )
  // The two edits are the log entry and the task. In separate transactions, one could be kept
  // without the other.
  expect(queued).toEqual([{ transactions: 1, edits: 2 }])
})

test("what cannot be written leaves neither a log entry nor a step to undo", async () => {
  const client = await openDevice()
  const { data } = client
  const id = await createTask(client, "Water", { date: day(0), repeat: daily })
  const steps = data.outlineStore.getState().undoStack
  data.dataStore.updateObjects = () => Promise.reject(new Error("disk full"))
  await toggle(client, id)
  // The press resolves although the write failed, and the date, the log and the undo steps are as
  // before. The save state tells of the error.
  expect([datesOf(client, id)[0], logOf(client)]).toEqual([day(0), []])
  const { undoStack, saveState } = data.outlineStore.getState()
  expect([undoStack, saveState]).toEqual([steps, "error"])
})

test("an occurrence ticked on two devices that were apart counts once", async () => {
  const [a, b] = await openDevices()
  for (const { data } of [a!, b!]) {
    data.startRemoteRefresh()
    data.watchTaskLog()
  }
  const id = await createTask(a!, "Water", { date: day(0), repeat: daily })
  // The second device needs the task before it goes offline, or it would have nothing to tick.
  await waitUntil(async () => b!.data.outlineStore.getState().objects.has(id))
  for (const client of [a!, b!]) client.goOffline()
  // Both ticks are for the same task and the same day, which are what newLogId is given. After
  // syncing there is one entry, and the date has moved by one day, not two.
  await Promise.all([toggle(a!, id), toggle(b!, id)])
  await Promise.all([a!.goOnline(), b!.goOnline()])
  const isUploaded = async ({ data }: TestClient) => (await data.pendingChangeCount()) === 0
  await waitUntil(async () => (await isUploaded(a!)) && (await isUploaded(b!)))
  expect([logOf(a!), logOf(b!)]).toEqual(Array(2).fill([[day(0), "done"]]))
  expect([datesOf(a!, id)[0], datesOf(b!, id)[0]]).toEqual([day(1), day(1)])
  // Unticking on one device is enough to clear the entry on both and to bring the date back to
  // today.
  await toggle(a!, id)
  await waitUntil(async () => logOf(b!).length === 0 && datesOf(b!, id)[0] === day(0))
})

test("a repeating task that is put off once keeps the day of its series", async () => {
  const client = await openDevice()
  const { data } = client
  const monthly = { unit: "month", every: 1, basis: "calendar" }
  const dates = { date: "2026-05-01", repeat: monthly }
  const ids = [await createTask(client, "Rent", dates), await createTask(client, "Meter", dates)]
  await data.setTaskProperty(taskIn(client, ids[0]!), taskDateProperty.id, "2026-05-03")
  // The bulk action has to keep the series just as the single property does; here it takes 3 May
  // as its today.
  await data.bulkSetTaskDate([taskIn(client, ids[1]!)], "today", "2026-05-03")
  for (const id of ids) {
    expect(datesOf(client, id)[0]).toBe("2026-05-03")
    await toggle(client, id)
    // The month depends on when the test runs, so just its day is checked: the 1st of the series,
    // not the 3rd.
    expect(datesOf(client, id)[0]).toMatch(/-01$/)
  }
})

test("late tasks move to today with their times, and back", async () => {
  const client = await openDevice()
  const { data } = client
  const ids = [
    await createTask(client, "Call", { date: `${day(-3)}T09:00/10:30` }),
    await createTask(client, "Trip", { date: day(-2) }),
  ]
  const dates = () => ids.map(id => datesOf(client, id)[0])
  const before = dates()
  const shown: Toast[] = []
  data.setToaster({ show: toast => shown.push(toast), dismiss: () => {} })
  await data.bulkSetTaskDate(
    ids.map(id => taskIn(client, id)),
    "today",
    todayString(),
  )
  expect(dates()).toEqual([`${day(0)}T09:00/10:30`, day(0)])
  shown[0]!.action!.run()
  await waitUntil(async () => dates()[0] === before[0])
  expect(dates()).toEqual(before)
})

test("a done task is done again where a new one of its name would have been", async () => {
  const client = await openDevice()
  const { data } = client
  const id = await createTask(client, "Errands", { date: day(-30), deadline: day(-29) })
  await toggle(client, id)
  // The completion lies ten days after the planned date, so the log below shows which of the two
  // is used.
  const completed = `${day(-20)}T10:00`
  await data.setTaskProperty(taskIn(client, id), taskCompletedProperty.id, completed)
  // Only a date is planned, so the old deadline is cleared and not moved along.
  await data.doAgain(taskIn(client, id), { [taskDateProperty.id]: day(1) })
  const { properties } = taskIn(client, id)
  expect(datesOf(client, id)).toEqual([day(1), undefined])
  expect([properties[taskStatusProperty.id], properties[taskCompletedProperty.id]]).toEqual([
    [],
    undefined,
  ])
  // It stays on the day on which it was done.
  expect(data.taskLogStore.getState().entries.map(({ at }) => at)).toEqual([completed])
  // One undo restores the status and both dates, since doAgain writes them in a single update.
  data.undo()
  expect(taskIn(client, id).properties[taskStatusProperty.id]).toEqual(["done"])
  expect(datesOf(client, id)).toEqual([day(-30), day(-29)])
})
