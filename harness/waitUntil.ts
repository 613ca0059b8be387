import { pause } from "#shared/lib/pause.ts"

/** Calls `check` until it returns a truthy value, and resolves with that. */
export const waitUntil = async <T>(
  check: () => T | Promise<T>,
  what = "what the test waits for",
  timeoutMs = 40_000,
): Promise<NonNullable<T>> => {
  const end = Date.now() + timeoutMs
  for (;;) {
    const value = await check()
    if (value) return value
    if (Date.now() > end) throw new Error(`timed out: ${what}`)
    await pause(5)
  }
}
