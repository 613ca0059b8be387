/** Publish and subscribe by topic: news of one topic cost nothing to those who follow others. */
export interface Topics {
  /** Returns the way out. */
  listen(topic: string, listener: () => void): () => void
  tell(topic: string): void
}

export const createTopics = (): Topics => {
  const listeners = new Map<string, Set<() => void>>()
  return {
    listen: (topic, listener) => {
      const known = listeners.get(topic) ?? new Set()
      listeners.set(topic, known.add(listener))
      return () => {
        known.delete(listener)
        if (known.size === 0 && listeners.get(topic) === known) listeners.delete(topic)
      }
    },
    tell: topic => {
      for (const listener of [...(listeners.get(topic) ?? [])]) listener()
    },
  }
}
