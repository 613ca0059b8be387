/** What a process of the server does at its start. It ends with the server, or when that has its result. */
import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { Worker } from "node:worker_threads"

/**
 * Ends the process when the server has gone, even in the middle of a long text. If it weren't killed,
 * SQLite could tidy up behind it, and remove the log of a database that has been restored meanwhile.
 */
const watchServer = `setInterval(() => {
  if (process.ppid !== require("node:worker_threads").workerData) process.kill(process.pid, "SIGKILL")
}, 200)`

/** Waits for the task, whose `serverPid` names the server. */
export const receiveTask = async <Task extends { readonly serverPid: number }>(): Promise<Task> => {
  // The server decides when its work ends, also if Ctrl+C reaches both.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {})
  // Where the machine's memory is used up, Linux ends this process and not the server.
  try {
    writeFileSync("/proc/self/oom_score_adj", "1000")
  } catch {}
  const [task] = (await once(process, "message")) as [Task]
  new Worker(watchServer, { eval: true, execArgv: [], workerData: task.serverPid }).unref()
  return task
}
