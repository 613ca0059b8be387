/**
 * What keeps one account from taking the server from all others, however much it asks for: breaks in long
 * work, turns, a share of the memory, and threads.
 */

import { Worker } from "node:worker_threads"
import { createQueue, type Queue } from "#shared/lib/queue.ts"

/** Those who wait for their next stretch. */
const waiting: (() => void)[] = []

const continueNext = (): void => {
  waiting.shift()!()
  if (waiting.length > 0) setImmediate(continueNext)
}

/**
 * Lets others have their answers. However many wait here, one goes on at a time, so that together
 * they hold up the server no longer than one of them.
 */
export const nextTurn = (): Promise<void> =>
  new Promise(resolve => {
    if (waiting.push(resolve) === 1) setImmediate(continueNext)
  })

const longestStretchMs = 10

/** To be awaited now and then in long work: others get their answers in between. */
export const createBreaks = (): (() => Promise<void>) => {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretchMs) return
    await nextTurn()
    since = performance.now()
  }
}

/** Lets work of one key run one after another. */
interface Turns {
  take<T>(key: string, work: () => Promise<T>): Promise<T>
  /** How many have taken a turn and aren't done. */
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

/** What each account may hold in memory of one kind of thing, however many of them it asks for. */
interface Allowances {
  /** False, and nothing taken, when the account has too much already. */
  take(accountId: string, bytes: number): boolean
  leave(accountId: string, bytes: number): void
}

export const createAllowances = (mostBytes: number): Allowances => {
  const taken = new Map<string, number>()
  const change = (accountId: string, bytes: number): void => {
    const all = (taken.get(accountId) ?? 0) + bytes
    if (all === 0) taken.delete(accountId)
    else taken.set(accountId, all)
  }
  return {
    take: (accountId, bytes) => {
      if ((taken.get(accountId) ?? 0) + bytes > mostBytes) return false
      change(accountId, bytes)
      return true
    },
    leave: (accountId, bytes) => change(accountId, -bytes),
  }
}

/**
 * Counts the values of a JSON text without parsing it. A few megabytes of nothing but brackets take
 * many times as much memory as they are long, and seconds in which nobody else is answered.
 */
interface JsonSize {
  /** Takes the next piece. False once there are too many values, or too many within each other. */
  add(piece: Uint8Array): boolean
}

const quote = 0x22
const backslash = 0x5c
const comma = 0x2c

/** `[` and `{`, `]` and `}`: each pair differs in one bit, which no other character shares. */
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
  }
}

/** The sources run through a loader, which each thread has to start for itself. */
const loading = (file: string) => `import("tsx/esm/api").then(({ register }) => {
  register()
  return import(${JSON.stringify(file)})
})`

const mostMegabytes = 1024

/**
 * Runs a file of the server beside it: whatever somebody's package takes, all others get their answers
 * meanwhile, and too much memory ends nothing but that thread. `file` stands in `scripts/buildServer.mjs`.
 */
export const startThread = (file: URL, workerData: unknown): Worker => {
  const options = { workerData, resourceLimits: { maxOldGenerationSizeMb: mostMegabytes } }
  return import.meta.url.endsWith(".ts")
    ? new Worker(loading(file.href), { ...options, eval: true })
    : // The build puts them all side by side.
      new Worker(
        new URL(file.pathname.split("/").at(-1)!.replace(/ts$/, "js"), import.meta.url),
        options,
      )
}
