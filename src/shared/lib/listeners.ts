interface Listeners {
  /** Answers the function that unsubscribes. */
  readonly add: (listener: () => void) => () => void
  readonly tell: () => void
}

/** For news that say nothing but that there are some. */
export const createListeners = (): Listeners => {
  const listeners = new Set<() => void>()
  return {
    add: listener => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    // Whoever is told may leave at once.
    tell: () => {
      for (const listener of [...listeners]) listener()
    },
  }
}
