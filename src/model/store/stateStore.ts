/**
 * Where a change comes from, for listeners that follow outlines. `editor` is typed text, which the
 * editor shows already; `database` is what is stored already; `user` is everything else.
 */
export type ChangeSource = "user" | "editor" | "undo" | "database"

/** Called after every change with the new and the previous state. */
export type StateListener<State> = (state: State, previous: State, source: ChangeSource) => void

export interface StateStore<State extends object> {
  readonly getState: () => State
  /** Replaces fields. When all of them keep their values, no listener is called. */
  readonly setState: (
    change: Partial<State> | ((state: State) => Partial<State>),
    source?: ChangeSource,
  ) => void
  /** Returns the function that ends the subscription. */
  readonly subscribe: (listener: StateListener<State>) => () => void
}

/** States form a chain, and each subscriber remembers the link that it has seen. */
interface Version<State> {
  readonly state: State
  readonly source: ChangeSource
  next: Version<State> | null
}

/**
 * A record of state with subscribers. A subscriber may change the state while it is told of a change:
 * the others still see every change once and in order, each with the state before it.
 */
export const createStateStore = <State extends object>(initial: State): StateStore<State> => {
  let latest: Version<State> = { state: initial, source: "user", next: null }
  const subscribers = new Set<{ listener: StateListener<State>; seen: Version<State> }>()

  const notify = (): void => {
    for (const subscriber of subscribers) {
      while (subscriber.seen.next && subscribers.has(subscriber)) {
        const previous = subscriber.seen.state
        subscriber.seen = subscriber.seen.next
        try {
          subscriber.listener(subscriber.seen.state, previous, subscriber.seen.source)
        } catch (error) {
          // An error in one listener must not keep the others from seeing the
          // change: saving is one of them.
          queueMicrotask(() => {
            throw error
          })
        }
      }
    }
  }

  return {
    getState: () => latest.state,
    setState: (change, source = "user") => {
      const state = latest.state
      const fields = typeof change === "function" ? change(state) : change
      const names = Object.keys(fields) as (keyof State)[]
      if (names.every(name => Object.is(fields[name], state[name]))) return
      latest = latest.next = { state: { ...state, ...fields }, source, next: null }
      notify()
    },
    subscribe: listener => {
      const subscriber = { listener, seen: latest }
      subscribers.add(subscriber)
      return () => {
        subscribers.delete(subscriber)
      }
    },
  }
}

/** Does the work as soon as the state fits, which may be at once. */
export const onceState = <State extends object>(
  store: Pick<StateStore<State>, "getState" | "subscribe">,
  isSo: (state: State) => boolean,
  work: () => void,
): void => {
  if (isSo(store.getState())) {
    work()
    return
  }
  const stop = store.subscribe(state => {
    if (!isSo(state)) return
    stop()
    work()
  })
}
