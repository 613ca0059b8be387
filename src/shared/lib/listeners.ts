interface Listeners {
  /** Returns the function that removes the listener. */
  readonly add: (listener: () => void) => () => void
  readonly tell: () => void
}

/** Listeners for an event without any details. */
export const createListeners = (): Listeners => {
  const listeners = new Set<() => void>()
  return {
    add: listener => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    // A copy, since a listener may remove itself when it is called.
    tell: () => {
      for (const listener of [...listeners]) listener()
    },
  }
}
