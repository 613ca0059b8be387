/**
 * Failures that the user cannot act on go to an error-reporting service. Its client is large and
 * loads after the first screen; until then this facade keeps the newest entries of each kind and
 * hands them over in order.
 */
export type ReportData = Readonly<Record<string, unknown>>

interface Breadcrumb {
  readonly category: string
  readonly message: string
  readonly data?: ReportData
  /** Epoch milliseconds. */
  readonly timestamp: number
}

interface ReportSpan {
  readonly name: string
  readonly op: string
  readonly attributes: ReportData
  /** High-resolution epoch milliseconds. */
  readonly start: number
  readonly end: number
  readonly ok: boolean
  readonly forceTransaction: boolean
}

export interface ReportTimer {
  end(): void
}

/** The loaded client of the reporting service. */
export interface Reporter {
  captureException(
    error: unknown,
    extra: ReportData,
    componentStack?: string,
    fingerprint?: readonly string[],
  ): void
  captureWarning(message: string, extra: ReportData): void
  setUser(id: string | null): void
  setSpace(id: string): void
  breadcrumb(crumb: Breadcrumb): void
  startSpan<T>(name: string, op: string, attributes: ReportData, work: () => Promise<T>): Promise<T>
  startTimer(name: string, op: string): ReportTimer
  recordSpan(span: ReportSpan): void
}

interface ReporterOptions {
  enabled?: boolean
  /** Where errors of the page are caught: the window, except in tests. */
  page?: Pick<EventTarget, "addEventListener" | "removeEventListener"> | null
}

const preciseNow = () => performance.timeOrigin + performance.now()

/** A list that keeps only its newest entries. */
const createBacklog = <T>(cap: number) => {
  let items: T[] = []
  return {
    push: (item: T) => {
      items.push(item)
      if (items.length > cap) items.shift()
    },
    take: () => {
      const taken = items
      items = []
      return taken
    },
  }
}

/** A failure while reporting must never break the work that is reported. */
const quietly = (work: () => void) => {
  try {
    work()
  } catch {}
}

export const createReporter = ({
  enabled = true,
  page = typeof window === "undefined" ? null : window,
}: ReporterOptions = {}) => {
  type ExceptionArguments = Parameters<Reporter["captureException"]>
  const errors = createBacklog<ExceptionArguments>(30)
  const warnings = createBacklog<[message: string, extra: ReportData]>(30)
  const crumbs = createBacklog<Breadcrumb>(50)
  const spans = createBacklog<ReportSpan>(50)
  let client: Reporter | null = null
  let user: { id: string | null } | null = null
  let space = ""
  let loader: (() => Promise<Reporter>) | null = null
  let loading = false
  let wanted = false
  let stopWatching: (() => void) | null = null

  const handOver = (loaded: Reporter) => {
    client = loaded
    stopWatching?.()
    stopWatching = null
    if (user) quietly(() => loaded.setUser(user!.id))
    if (space) quietly(() => loaded.setSpace(space))
    for (const crumb of crumbs.take()) quietly(() => loaded.breadcrumb(crumb))
    for (const span of spans.take()) quietly(() => loaded.recordSpan(span))
    for (const error of errors.take()) quietly(() => loaded.captureException(...error))
    for (const warning of warnings.take()) quietly(() => loaded.captureWarning(...warning))
  }

  const load = () => {
    wanted = true
    if (!enabled || client || loading || !loader) return
    loading = true
    // A failed load leaves the queues as they are; the next reported error tries again.
    Promise.resolve()
      .then(loader)
      .then(handOver)
      .catch(() => {})
      .finally(() => {
        loading = false
      })
  }

  const reportError = (
    error: unknown,
    extra: ReportData = {},
    componentStack?: string,
    fingerprint?: readonly string[],
  ) => {
    if (!enabled) return
    if (client) {
      const loaded = client
      quietly(() => loaded.captureException(error, extra, componentStack, fingerprint))
      return
    }
    errors.push([error, extra, componentStack, fingerprint])
    load()
  }

  /** The client may have loaded while the work was running. */
  const recordSpan = (span: ReportSpan) => {
    if (client) quietly(() => client!.recordSpan(span))
    else spans.push(span)
  }

  return {
    /** Sets how to load the client. If an error was reported before, the client loads at once. */
    setLoader: (next: () => Promise<Reporter>) => {
      loader = next
      if (wanted) load()
    },

    load,

    /** Reports uncaught errors until the client does that itself. */
    watchEarly: () => {
      if (!enabled || client || stopWatching || !page) return
      const onError = (event: Event) => {
        const { error, message } = event as ErrorEvent
        reportError(error ?? new Error(message), { early: "error" })
      }
      const onRejection = (event: Event) =>
        reportError((event as PromiseRejectionEvent).reason, { early: "unhandledrejection" })
      page.addEventListener("error", onError)
      page.addEventListener("unhandledrejection", onRejection)
      stopWatching = () => {
        page.removeEventListener("error", onError)
        page.removeEventListener("unhandledrejection", onRejection)
      }
    },

    setUser: (id: string | null) => {
      user = { id }
      if (enabled) quietly(() => client?.setUser(id))
    },

    setSpace: (id: string) => {
      if (!id) return
      space = id
      if (enabled) quietly(() => client?.setSpace(id))
    },

    reportError,

    reportWarning: (message: string, extra: ReportData = {}) => {
      if (!enabled) return
      if (client) quietly(() => client!.captureWarning(message, extra))
      else warnings.push([message, extra])
    },

    breadcrumb: (category: string, message: string, data?: ReportData) => {
      if (!enabled) return
      const crumb = { category, message, data, timestamp: Date.now() }
      if (client) quietly(() => client!.breadcrumb(crumb))
      else crumbs.push(crumb)
    },

    /** Measures the work, and passes on its result or error. */
    timed: <T>(
      name: string,
      op: string,
      work: () => Promise<T>,
      attributes: ReportData = {},
    ): Promise<T> => {
      if (!enabled) return work()
      if (client) return client.startSpan(name, op, attributes, work)
      const start = preciseNow()
      const record = (ok: boolean) => {
        recordSpan({ name, op, attributes, start, end: preciseNow(), ok, forceTransaction: false })
      }
      let running: Promise<T>
      try {
        running = work()
      } catch (error) {
        record(false)
        throw error
      }
      return running.then(
        value => {
          record(true)
          return value
        },
        error => {
          record(false)
          throw error
        },
      )
    },

    startTimer: (name: string, op: string): ReportTimer => {
      if (!enabled) return { end: () => {} }
      if (client) return client.startTimer(name, op)
      const start = preciseNow()
      let ended = false
      return {
        end: () => {
          if (ended) return
          ended = true
          const end = preciseNow()
          recordSpan({ name, op, attributes: {}, start, end, ok: true, forceTransaction: true })
        },
      }
    },
  }
}

export const reporter = createReporter()

/** The message of an error, without the query of an address in it, which may hold a token. */
export const reportText = (error: unknown): string | undefined => {
  if (error === null || error === undefined) return undefined
  const message = (error as { message?: unknown }).message
  const text = typeof message === "string" && message ? message : String(error)
  return text.split("?", 1)[0]!.slice(0, 200)
}

/** A log message without the data at its end. */
export const logText = (message: string): string => message.split(/[{[]/, 1)[0]!.slice(0, 120)
