import type { ReactNode } from "react"
import type { AccountRecord } from "#data/account/account.ts"

/** `gate`: the notes can't be opened, and a card says why. `editor`: the notes are opened. */
export type StartupProfile = "gate" | "editor"

export type StartupPhase = "entry" | "boot" | "beforeOpen" | "open" | "firstNote" | "mount"

export interface StartupTask {
  readonly name: string
  readonly profiles: readonly StartupProfile[]
  readonly phase: StartupPhase
  /** `abort`: an error ends the start-up. `isolated`: it is only written to the console. */
  readonly failure: "abort" | "isolated"
  /** Later tasks wait for its promise. Only has an effect in the phases `open` and `firstNote`. */
  readonly wait?: true
  /**
   * Tasks that must have been called before. The table is ordered accordingly, and a test checks
   * that.
   */
  readonly after?: readonly string[]
  /** Adjacent tasks with the same step start together. */
  readonly step?: string
}

/** The reason why the notes can't be opened. */
export interface GateResult {
  /** "login", "offline", or the server's reason for refusing the account. */
  readonly gate: string
  readonly me: AccountRecord | null
}

export interface StartupContext {
  /** Draws the view instead of the whole application. Available after the task `ui-root`. */
  render(view: ReactNode): void
  /** The id of the object in the address. */
  readonly currentObjectId: () => string | null
  /** Set when the notes can't be opened. */
  blocked: GateResult | null
}

export type StartupTaskRunner = (context: StartupContext) => unknown

/** Null for tasks that do nothing in this build. */
type StartupTaskRunners = Readonly<Record<string, StartupTaskRunner | null>>

/** The answer of a task that has drawn the screen itself. The remaining tasks don't run. */
export const startupHalt = Symbol("startup.halt")

export const selectStartupTasks = (
  table: readonly StartupTask[],
  phases: StartupPhase | readonly StartupPhase[],
  profile?: StartupProfile,
): readonly StartupTask[] =>
  [phases]
    .flat()
    .flatMap(phase =>
      table.filter(task => task.phase === phase && (!profile || task.profiles.includes(profile))),
    )

const forgive = ({ name }: StartupTask, error: unknown): void =>
  console.error(`[startup] ${name}`, error)

/** Calls a task. Returns undefined if it failed and is isolated. */
const call = (task: StartupTask, runners: StartupTaskRunners, context: StartupContext): unknown => {
  try {
    return runners[task.name]?.(context)
  } catch (error) {
    if (task.failure !== "isolated") throw error
    forgive(task, error)
    return undefined
  }
}

export const runStartupTasks = (
  tasks: readonly StartupTask[],
  runners: StartupTaskRunners,
  context: StartupContext,
): void => {
  for (const task of tasks) call(task, runners, context)
}

// Phases that take time

export const groupStartupSteps = (tasks: readonly StartupTask[]): readonly StartupTask[][] => {
  const groups: StartupTask[][] = []
  for (const task of tasks) {
    const group = groups.at(-1)
    if (task.step && group?.[0]?.step === task.step) group.push(task)
    else groups.push([task])
  }
  return groups
}

/** Calls all tasks of a group at once. Resolves with the results of those that are waited for. */
const runStartupGroup = (
  group: readonly StartupTask[],
  runners: StartupTaskRunners,
  context: StartupContext,
): Promise<unknown[]> => {
  const awaited: unknown[] = []
  for (const task of group) {
    const answer = call(task, runners, context)
    if (answer === startupHalt) awaited.push(answer)
    else if (task.wait && task.failure === "isolated") {
      awaited.push(Promise.resolve(answer).catch(error => forgive(task, error)))
    } else if (task.wait) awaited.push(answer)
  }
  return Promise.all(awaited)
}

/**
 * Runs the groups one after another. The first one is called before this function returns. Never
 * rejects.
 */
export const runStartupTasksAsync = async (
  tasks: readonly StartupTask[],
  runners: StartupTaskRunners,
  context: StartupContext,
  onError: (error: unknown) => void,
): Promise<"halted" | undefined> => {
  try {
    for (const group of groupStartupSteps(tasks)) {
      const answers = await runStartupGroup(group, runners, context)
      if (answers.includes(startupHalt)) return "halted"
    }
  } catch (error) {
    onError(error)
  }
  return undefined
}
