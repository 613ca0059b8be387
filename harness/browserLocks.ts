type Work = (lock: object | null) => unknown

/** The Web Locks that all pages of one browser share. When a page ends, its locks become free. */
export const createBrowserLocks = () => {
  const ends = new Map<string, Promise<unknown>>()
  return (isAlive: () => boolean, pageEnd: Promise<unknown>) => ({
    request: async (name: string, ...[options, work]: [object | Work, Work?]) => {
      const run = work ?? (options as Work)
      const before = ends.get(name)
      if (before && "ifAvailable" in options) return run(null)
      const held = (async () => {
        await before
        // A closed page gets no answer. With one it would ask for the lock again and again.
        return isAlive() ? run({ name }) : new Promise<never>(() => {})
      })()
      const end = Promise.all([before, Promise.race([held.catch(() => {}), pageEnd])])
      ends.set(name, end)
      void end.then(() => ends.get(name) === end && ends.delete(name))
      return held
    },
    query: async () => ({ held: Array.from(ends.keys(), name => ({ name })) }),
  })
}

export type PageLocks = ReturnType<ReturnType<typeof createBrowserLocks>>
