/** Passwords are computed in threads of their own. Node's threads are left to those who read files. */
import type { Worker } from "node:worker_threads"
import { createQueue } from "#shared/lib/queue.ts"
import { startThread } from "../fairness/ownProcesses.ts"

export interface PasswordTask {
  readonly password: string
  /** The hash to compare with. Without it, the password gets a new one. */
  readonly stored?: string
}

/**
 * A thread that starts with its first password. If it dies, the password that it computes fails, and the
 * next one starts it again.
 */
const createPasswordThread = () => {
  const queue = createQueue()
  let worker: Worker | undefined
  const compute = async (task: PasswordTask): Promise<unknown> => {
    const asked = (worker ??= startThread(new URL("passwordWorker.ts", import.meta.url), undefined))
    try {
      const answer = await new Promise((resolve, reject) => {
        asked.on("message", resolve)
        asked.on("error", reject)
        asked.on("exit", () => reject(new Error("The thread for passwords ended early")))
        asked.ref()
        asked.postMessage(task)
      })
      for (const event of ["message", "error", "exit"]) asked.removeAllListeners(event)
      // A thread without work doesn't keep the process from ending.
      asked.unref()
      return answer
    } catch (error) {
      worker = undefined
      throw error
    }
  }
  return {
    waiting: queue.waiting,
    compute: (task: PasswordTask) => queue(() => compute(task)),
  }
}

/** Few, since each takes a processor and 20 MB while it computes. */
const threads = [createPasswordThread(), createPasswordThread()] as const

const compute = (task: PasswordTask): Promise<unknown> => {
  const [first, second] = threads
  return (first.waiting() > second.waiting() ? second : first).compute(task)
}

export const hashPassword = (password: string) => compute({ password }) as Promise<string>

export const checkPassword = (password: string, stored: string) =>
  compute({ password, stored }) as Promise<boolean>
