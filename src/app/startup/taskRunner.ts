import type { ReactNode } from "react"
import type { AccountRecord } from "#data/account/account.ts"

/** Which start-up runs: one that stops at a gate, or one that opens the notes. */
export type StartupProfile = "gate" | "editor"

export type StartupPhase = "entry" | "boot" | "beforeOpen" | "open" | "firstNote" | "mount"

export interface StartupTask {
  readonly name: string
  readonly profiles: readonly StartupProfile[]
  readonly phase: StartupPhase
  /** What an error does: it ends the start-up, or it is written to the console and forgotten. */
  readonly failure: "abort" | "isolated"
  /** The tasks behind it wait for its promise. Counts in the phases `open` and `firstNote` only. */
  readonly wait?: true
  /** Tasks that have been called before; the order of the table sees to it. */
  readonly after?: readonly string[]
  /** Neighbours with the same step start together. */
  readonly step?: string
}

/** Why the start-up stops before anything is opened. */
export interface GateResult {
  /** "login", "offline", or what the server says about an account that may not come in. */
  readonly gate: string
  readonly me: AccountRecord | null
}

export interface StartupContext {
  /** Draws in the place of the whole application; there since the task `ui-root`. */
  render(view: ReactNode): void
  /** The object that the address names. */
  readonly currentObjectId: () => string | null
  /** Set when the start-up stops at a gate. */
  blocked: GateResult | null
}

export type StartupTaskRunner = (context: StartupContext) => unknown

/** Null: nothing in this build has a use for the task. */
type StartupTaskRunners = Readonly<Record<string, StartupTaskRunner | null>>

/** What a task answers that has taken over the screen itself: nothing behind it runs. */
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

/** Answers nothing when an error was forgiven. */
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

/** Calls the whole group at once; resolves with the answers that somebody waits for. */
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

/** Runs group after group; the first is called before this returns. Never rejects. */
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
