/*
 * Checks the order, waiting and failure rules of the task runner, and that the real table is
 * consistent. The made-up tasks log their names when called, so most tests compare that log with
 * the expected calls. `runAll` ties the helpers together for the asynchronous runner.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { startupTasks } from "./startupTasks.ts"
import {
  groupStartupSteps,
  runStartupTasks,
  runStartupTasksAsync,
  type StartupContext,
  type StartupTask,
  selectStartupTasks,
  startupHalt,
} from "./taskRunner.ts"

/**
 * Empty, because the runners made here ignore their context.
 */
const context = {} as StartupContext

/**
 * `more` is spread last, so a test names only the fields that differ.
 */
const task = (name: string, more: Partial<StartupTask> = {}): StartupTask => ({
  name,
  profiles: ["editor"],
  phase: "firstNote",
  failure: "abort",
  ...more,
})

let log: string[]
beforeEach(() => {
  log = []
  // Isolated failures are written to the console, which would clutter the test output.
  vi.spyOn(console, "error").mockImplementation(() => {})
})
afterEach(() => vi.restoreAllMocks())

/** Every task logs its name. `special` gives some of them more to do. */
const runnersOf = (tasks: readonly StartupTask[], special: Record<string, () => unknown>) =>
  Object.fromEntries(
    tasks.map(({ name }) => [
      name,
      () => {
        // Logged before the special part, so a task that throws still shows up as called.
        log.push(name)
        return special[name]?.()
      },
    ]),
  )

/**
 * Hands back the promise without awaiting it, so a test can look at the log in the middle of a
 * run.
 */
const runAll = (tasks: readonly StartupTask[], special: Record<string, () => unknown> = {}) => {
  const onError = vi.fn()
  const ended = runStartupTasksAsync(tasks, runnersOf(tasks, special), context, onError)
  return { ended, onError }
}

test("the tasks of the application run in these groups", () => {
  const groups = groupStartupSteps(
    selectStartupTasks(startupTasks, ["open", "firstNote"], "editor"),
  )
  // In order: router, database, first-note, analytics, shell, cloud-watch, account-prefs,
  // asset-uploads, settings-read, guides. The shell group has 3 because its two rows are adjacent
  // and share a step.
  expect(groups.map(group => group.length)).toEqual([1, 1, 3, 2, 3, 12, 1, 1, 4, 1])
  const names = startupTasks.map(({ name }) => name)
  expect(names.length).toBe(61)
  expect(new Set(names).size).toBe(61)
  for (const { name, after = [] } of startupTasks) {
    for (const earlier of after as readonly (typeof name)[]) {
      expect(names.indexOf(earlier), `${name} after ${earlier}`).toBeLessThan(names.indexOf(name))
      // Needed besides the comparison above: a misspelled name has index -1, which is less than
      // any position.
      expect(names).toContain(earlier)
    }
  }
})

test("the first group is called at once, and later ones wait only for those that want it", async () => {
  let open = () => {}
  const opened = new Promise<void>(resolve => (open = resolve))
  const tasks = [
    task("router", { wait: true }),
    task("database", { wait: true }),
    task("slow"),
    task("last"),
  ]
  // `slow` never settles, but without `wait` it holds up nothing.
  const { ended } = runAll(tasks, { router: () => opened, slow: () => new Promise(() => {}) })
  // Nothing has been awaited yet, so this proves that the first call is synchronous.
  expect(log).toEqual(["router"])
  open()
  expect(await ended).toBeUndefined()
  expect(log).toEqual(["router", "database", "slow", "last"])
})

test("a task that took over the screen ends the run, also when nobody waits for it", async () => {
  const { ended, onError } = runAll([task("a"), task("b")], { a: () => startupHalt })
  expect(await ended).toBe("halted")
  expect(log).toEqual(["a"])
  expect(onError).not.toHaveBeenCalled()
})

// Each case gives a title, the task's fields, how it fails, and whether the next task still runs.
test.for([
  ["a rejection that is waited for", { wait: true }, () => Promise.reject(new Error("x")), false],
  [
    "an error",
    {},
    () => {
      throw new Error("x")
    },
    false,
  ],
  [
    "an isolated rejection",
    { wait: true, failure: "isolated" },
    () => Promise.reject(new Error("x")),
    true,
  ],
  [
    "an isolated error",
    { failure: "isolated" },
    () => {
      throw new Error("x")
    },
    true,
  ],
] as const)("%s", async ([, more, fail, goesOn]) => {
  const { ended, onError } = runAll([task("bad", more), task("next")], { bad: fail })
  await ended
  expect(log).toEqual(goesOn ? ["bad", "next"] : ["bad"])
  expect(onError).toHaveBeenCalledTimes(goesOn ? 0 : 1)
})

test("without a promise to wait for, an error ends its phase", () => {
  const tasks = [task("a", { failure: "isolated" }), task("b"), task("c")]
  const fail = () => {
    throw new Error("x")
  }
  // The error of `a` is isolated and only logged; that of `b` is thrown on, so `c` isn't called.
  expect(() => runStartupTasks(tasks, runnersOf(tasks, { a: fail, b: fail }), context)).toThrow("x")
  expect(log).toEqual(["a", "b"])
})
