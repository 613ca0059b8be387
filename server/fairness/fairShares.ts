/**
 * Keeps a single account from slowing down all others, by breaks in long work, by turns, by measuring what
 * is parsed, and by threads.
 */

import { type ChildProcess, fork } from "node:child_process"
import { fileURLToPath } from "node:url"
import { Worker } from "node:worker_threads"
import { createQueue, type Queue } from "#shared/lib/queue.ts"

/** The work that waits for its break to end, by whose it is. */
const waiting = new Map<string, (() => void)[]>()

const continueNext = (): void => {
  const [owner, works] = waiting.entries().next().value!
  // The owner's next work comes after one of each other owner.
  waiting.delete(owner)
  works.shift()!()
  if (works.length > 0) waiting.set(owner, works)
  if (waiting.size > 0) setImmediate(continueNext)
}

/**
 * A break in long work, in which other requests are answered. If several wait here, one goes on at a time,
 * so that together they slow down the server no more than one. Hundreds of works of one `owner` hold up
 * those of others no more than one does, either.
 */
export const nextTurn = (owner = ""): Promise<void> =>
  new Promise(resolve => {
    const works = waiting.get(owner)
    if (works) works.push(resolve)
    else if (waiting.set(owner, [resolve]).size === 1) setImmediate(continueNext)
  })

const longestStretchMs = 10

/** Returns a function to await now and then in long work. It takes a break if the last one is long ago. */
export const createBreaks = (owner?: string): (() => Promise<void>) => {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretchMs) return
    await nextTurn(owner)
    since = performance.now()
  }
}

/** Runs the calls with the same key one after another. */
interface Turns {
  take<T>(key: string, work: () => Promise<T>): Promise<T>
  /** The number of calls that are waiting or running. */
  waiting(key: string): number
}

export const createTurns = (): Turns => {
  const queues = new Map<string, Queue>()
  return {
    waiting: key => queues.get(key)?.waiting() ?? 0,
    take: async (key, work) => {
      const queue = queues.get(key) ?? createQueue()
      queues.set(key, queue)
      try {
        return await queue(work)
      } finally {
        if (!queue.waiting()) queues.delete(key)
      }
    },
  }
}

/**
 * Counts the values in a JSON text without parsing it. Parsing a few megabytes of nothing but brackets
 * would take many times their size in memory, and seconds in which nobody else is answered.
 */
interface JsonSize {
  /** Adds the next piece of the text. False if there are too many values or they are nested too deep. */
  add(piece: Uint8Array): boolean
  /** The number of values so far. */
  values(): number
}

const quote = 0x22
const backslash = 0x5c
const comma = 0x2c

/** `[` and `{` differ in one bit, and so do `]` and `}`. No other character is taken for them. */
const isOpening = (byte: number): boolean => (byte | 0x20) === 0x7b
const isClosing = (byte: number): boolean => (byte | 0x20) === 0x7d

export const measureJson = (mostValues: number, deepest: number): JsonSize => {
  let values = 0
  let depth = 0
  let isText = false
  let isEscaped = false
  return {
    add: piece => {
      const { length } = piece
      for (let at = 0; at < length; at++) {
        const byte = piece[at]!
        if (isText) {
          if (isEscaped) isEscaped = false
          else if (byte === backslash) isEscaped = true
          else if (byte === quote) isText = false
        } else if (byte === quote) isText = true
        else if (byte === comma) values++
        else if (isOpening(byte)) {
          values++
          if (++depth > deepest) return false
        } else if (isClosing(byte)) depth--
      }
      return values <= mostValues
    },
    values: () => values,
  }
}

const isSource = import.meta.url.endsWith(".ts")

/** The server's sources are TypeScript, for which each thread has to start a loader. */
const loading = (file: string) => `import("tsx/esm/api").then(({ register }) => {
  register()
  return import(${JSON.stringify(file)})
})`

/** The build puts all files into one folder. */
const builtFile = (file: URL): URL =>
  new URL(file.pathname.split("/").at(-1)!.replace(/ts$/, "js"), import.meta.url)

const mostMegabytes = 1024

/**
 * Runs a file of the server in a thread, so that other requests are answered meanwhile. `file` must be
 * listed in `scripts/buildServer.mjs`.
 */
export const startThread = (file: URL, workerData: unknown): Worker => {
  const options = { workerData, resourceLimits: { maxOldGenerationSizeMb: mostMegabytes } }
  return isSource
    ? new Worker(loading(file.href), { ...options, eval: true })
    : new Worker(builtFile(file), options)
}

/**
 * Runs a file of the server in a process of its own, for what others have made. A thread that takes too
 * much memory can end the whole server, a process only itself.
 */
export const startProcess = (file: URL, heapMegabytes: number): ChildProcess =>
  fork(fileURLToPath(isSource ? file : builtFile(file)), {
    serialization: "advanced",
    execArgv: [`--max-old-space-size=${heapMegabytes}`, ...(isSource ? ["--import", "tsx"] : [])],
    // Without memory, V8 would write pages into the server's log.
    stdio: ["ignore", "inherit", "ignore", "ipc"],
  })
