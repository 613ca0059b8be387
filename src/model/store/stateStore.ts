/**
 * Where a change comes from, for those that watch outlines: `editor` for what is typed, which the
 * editor shows already, and `database` for what is stored already. All else the `user` has done.
 */
export type ChangeSource = "user" | "editor" | "undo" | "database"

/** Called after every change with the new and the previous state. */
export type StateListener<State> = (state: State, previous: State, source: ChangeSource) => void

export interface StateStore<State extends object> {
  readonly getState: () => State
  /** Replaces fields. Fields that keep their values change nothing and wake nobody. */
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
 * A record of state with subscribers. A subscriber may change the state while it is being told of
 * a change: the others then still see each change once, in order, with the state before it. The
 * usual small stores show them the last state twice, which breaks whoever compares the two.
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
          // One broken view must not keep the others, saving among them, from seeing an edit.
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

/** Does the work once the state is so, which may be now. */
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
