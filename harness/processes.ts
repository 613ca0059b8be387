/** What Linux knows about running processes. */
import { readdir, readFile } from "node:fs/promises"

/** An empty text if the process has ended. */
const readStatus = (pid: number | string): Promise<string> =>
  readFile(`/proc/${pid}/status`, "utf8").catch(() => "")

const numberIn = (status: string, name: string): number =>
  Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(status)?.[1] ?? 0)

const statusOfChildren = async (parent: number): Promise<string[]> => {
  const pids = (await readdir("/proc")).filter(name => /^\d+$/.test(name))
  const all = await Promise.all(pids.map(readStatus))
  return all.filter(status => numberIn(status, "PPid") === parent)
}

/** The processes that a process has started. */
export const childrenOf = async (parent: number): Promise<number[]> =>
  (await statusOfChildren(parent)).map(status => numberIn(status, "Pid"))

export const isRunning = async (pid: number): Promise<boolean> =>
  /^State:\s+[^ZX]/m.test(await readStatus(pid))

/** The memory of a process and of those that it has started, in megabytes. */
export const memoryOf = async (pid: number): Promise<number> => {
  const children = await statusOfChildren(pid)
  // The program's own files lie in the memory once for all of them.
  const own = children.reduce((sum, status) => sum + numberIn(status, "RssAnon"), 0)
  return (numberIn(await readStatus(pid), "VmRSS") + own) / 1024
}
