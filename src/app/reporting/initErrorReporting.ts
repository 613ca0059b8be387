/**
 * The error reporting service. Its package is large, so it is loaded after the first note is shown.
 */
import * as service from "@sentry/browser"
import type { Router } from "#core/navigation/routes/createRouter.ts"
import { deployment, releaseName } from "#shared/lib/buildInfo.ts"
import { attributeSelector, domAttributes } from "#shared/lib/domAttributes.ts"
import type { Reporter } from "#shared/lib/reporter.ts"
import {
  browserAttributes,
  cleanAttributes,
  createLogFilter,
  cutText,
  isNetworkNoise,
  reportEnvironment,
  reportTags,
  withoutLabels,
  withoutQueries,
  withoutQuery,
} from "./logRules.ts"

/** The service records elements with this class as empty boxes. */
const blockedClass = "sentry-block"
const outline = attributeSelector("outline")
const row = ".outline-block"

/**
 * Leaves long outlines out of the recordings, since recording thousands of rows would slow down
 * these notes even more.
 */
const markLargeOutlines = (threshold = 1000): MutationObserver | null => {
  if (typeof document === "undefined" || typeof MutationObserver === "undefined") return null
  const { body } = document
  if (!body) return null

  // Counts rows only in outlines without the class. The class is never taken away here, so an
  // outline that shrinks later stays an empty box.
  const scan = () => {
    for (const element of body.querySelectorAll(`${outline}:not(.${blockedClass})`)) {
      // An outline inside a blocked one is already left out together with it, so its rows need no
      // counting.
      if (element.parentElement?.closest(`.${blockedClass}`)) continue
      // Rows at every depth count. With the default threshold, an outline of 999 rows is still
      // recorded and one of 1000 is blocked.
      if (element.querySelectorAll(row).length >= threshold) element.classList.add(blockedClass)
    }
  }
  scan()
  const observer = new MutationObserver(changes => {
    // Counting rows is costly, so a change leads to a new scan only if an added node is an outline
    // or a row, or contains one. Added text nodes fail the first check.
    const bringsRows = (node: Node) =>
      node instanceof Element &&
      (node.matches(`${outline}, ${row}`) || node.querySelector(`${outline}, ${row}`) !== null)
    if (changes.some(({ addedNodes }) => [...addedNodes].some(bringsRows))) scan()
  })
  // Attributes are not observed, so the class that a scan adds does not set off another scan.
  observer.observe(body, { childList: true, subtree: true })
  return observer
}

type Client = Parameters<typeof service.startBrowserTracingNavigationSpan>[0]
type SpanAttributes = NonNullable<Parameters<typeof service.startInactiveSpan>[0]["attributes"]>

/**
 * For categories starting with `ui.` the labels go before the text is cut. The other way round, a
 * cut inside a label would remove its closing bracket, and the pattern would no longer find it.
 */
const cleanBreadcrumb = (crumb: service.Breadcrumb): service.Breadcrumb => {
  const { message, data, category } = crumb
  const text = message && (category?.startsWith("ui.") ? withoutLabels(message) : message)
  return {
    ...crumb,
    ...(text && { message: cutText(text, 1000) }),
    ...(data && { data: withoutQueries(data, ["url", "from", "to"]) }),
  }
}

/** The service masks texts, but not these attributes, which contain the same words. */
const attributesWithText = [
  "title",
  "placeholder",
  "aria-label",
  "data-text",
  "data-path-page",
  domAttributes.wikiLabel,
  "data-missing-object",
  "data-ref-source",
]

// The page within the application stands behind the "#" of the address, and may be followed by a
// query.

/**
 * Removes queries from all addresses in an event: of this page, of the page before, and in a
 * recording.
 */
const cleanAddresses = (event: service.Event): service.Event => {
  const { request } = event
  const { urls } = event as { readonly urls?: readonly string[] }
  return {
    ...event,
    ...(request && {
      request: {
        ...withoutQueries(request, ["url"]),
        ...(request.headers && { headers: withoutQueries(request.headers, ["Referer"]) }),
      },
    }),
    ...(urls && { urls: urls.map(withoutQuery) }),
  } as service.Event
}

/**
 * Returns copies at each level instead of changing the recorder's event. Any text in `description`
 * is cut at its first question mark, whether or not it is an address.
 */
const cleanRecordingEvent = (event: service.ReplayFrameEvent): service.ReplayFrameEvent => {
  const payload = event.data.payload as { description?: unknown; data?: Record<string, unknown> }
  const { description, data } = payload
  const cleaned = {
    ...payload,
    ...(typeof description === "string" && { description: withoutQuery(description) }),
    ...(data && { data: withoutQueries(data, ["url", "previous"]) }),
  }
  return { ...event, data: { ...event.data, payload: cleaned } } as service.ReplayFrameEvent
}

/**
 * The filter and the shared attributes are made once. The filter must outlive a single log,
 * because it remembers when each line last passed.
 */
const createLogCleaner = (): ((log: service.Log) => service.Log | null) => {
  const passes = createLogFilter()
  const attributes = {
    ...reportTags(),
    ...browserAttributes(navigator.userAgent, navigator.maxTouchPoints),
  }
  return log => {
    const { message } = log
    if (typeof message !== "string") return log
    // Null makes the service drop the log.
    if (!passes(message)) return null
    // The number is taken out because it states the severity a second time. A noise line lowered
    // to "warn" would otherwise still carry the number of an error; other lines get theirs back
    // below.
    const { severityNumber, ...rest } = log
    const isNoise = log.level === "error" && isNetworkNoise(message)
    return {
      ...rest,
      ...(isNoise
        ? { level: "warn" as const }
        : severityNumber !== undefined && { severityNumber }),
      message: cutText(message, 2000),
      attributes: { ...log.attributes, ...attributes },
    }
  }
}

/**
 * Names pages by the pattern of their route, since each note's id would give it a name of its own.
 */
const followRoutes = (client: Client, router: Router): void => {
  // Paths are compared, not patterns: going from one note to another starts a new span under the
  // same name, while a change of the query alone starts none.
  router.store.subscribe(({ location }, previous) => {
    if (location.pathname === previous.location.pathname) return
    service.startBrowserTracingNavigationSpan(client, {
      name: location.pattern,
      attributes: { "sentry.source": "route" },
    })
  })
}

/**
 * The service counts time in seconds, the reporter's callers in milliseconds: 1500 becomes 1.5.
 */
const seconds = (ms: number): number => ms / 1000

export const initErrorReporting = (router: Router): Reporter => {
  // Comes before the service starts, so that large outlines already on the page carry the class
  // when recording begins.
  markLargeOutlines()
  // The tracing integration leaves navigations alone because `followRoutes` starts those spans
  // itself; with both, each change of page would be traced twice. One session in ten is recorded
  // from the start, the others only around an error, and a recording ends after an hour at most.
  const client = service.init({
    dsn: deployment.reportingDsn,
    release: releaseName,
    environment: reportEnvironment(deployment.reportingEnvironment),
    initialScope: { tags: reportTags() },
    dataCollection: { userInfo: false, cookies: false, httpBodies: [], urlQueryParams: false },
    integrations: [
      service.browserTracingIntegration({ instrumentNavigation: false }),
      service.replayIntegration({
        maskAllText: true,
        maskAttributes: attributesWithText,
        beforeAddRecordingEvent: cleanRecordingEvent,
        blockAllMedia: true,
        block: ["canvas"],
        mutationBreadcrumbLimit: 750,
        mutationLimit: 10_000,
        maxReplayDuration: 3_600_000,
      }),
      service.consoleLoggingIntegration({ levels: ["warn", "error"] }),
    ],
    maxValueLength: 1000,
    maxBreadcrumbs: 100,
    tracesSampleRate: 1,
    replaysSessionSampleRate: 0.1,
    replaysOnErrorSampleRate: 1,
    // For the application's own server only the path is compared.
    tracePropagationTargets: [/^\/api\//],
    beforeSendSpan: span => ({ ...span, attributes: cleanAttributes(span.attributes) }),
    beforeBreadcrumb: cleanBreadcrumb,
    beforeSendLog: createLogCleaner(),
  })
  // An event processor also sees recordings and traces, whereas `beforeSend` is only given errors.
  // `init` may return no client, hence the checks here and below.
  client?.addEventProcessor(cleanAddresses)
  if (client) followRoutes(client, router)

  return {
    // An empty component stack, as the error boundary passes when React gives none, adds no
    // context.
    captureException: (error, extra, componentStack, fingerprint) => {
      service.captureException(error, {
        extra,
        ...(fingerprint && { fingerprint: [...fingerprint] }),
        ...(componentStack && { contexts: { react: { componentStack } } }),
      })
    },
    captureWarning: (message, extra) => {
      service.captureMessage(message, { level: "warning", extra })
    },
    // Only the id is sent, and a missing one clears the user, so later reports are not counted for
    // whoever was signed in before.
    setUser: id => service.setUser(id ? { id } : null),
    setSpace: id => void service.setTag("space_id", id),
    breadcrumb: ({ category, message, data, timestamp }) =>
      service.addBreadcrumb({
        category,
        message,
        level: "info",
        timestamp: seconds(timestamp),
        ...(data && { data }),
      }),
    // The span covers `work` and ends with it, after the promise settles if it returns one. The
    // result of `work` is handed back.
    startSpan: (name, op, attributes, work) =>
      service.startSpan({ name, op, attributes: attributes as SpanAttributes }, work),
    // Nothing ends this span by itself: the caller has to call `end`, or it is not sent.
    startTimer: (name, op) => {
      const span = service.startInactiveSpan({ name, op, forceTransaction: true })
      return { end: () => span.end() }
    },
    // Records work that is already over, so both times are given: a start of 2000 and an end of
    // 3500 make a span of 1.5 seconds.
    recordSpan: ({ name, op, attributes, start, end, ok, forceTransaction }) => {
      const span = service.startInactiveSpan({
        name,
        op,
        attributes: attributes as SpanAttributes,
        startTime: seconds(start),
        forceTransaction,
      })
      // The status has to be set before `end`, which completes the span for sending.
      if (!ok) span.setStatus({ code: 2, message: "internal_error" })
      span.end(seconds(end))
    },
  }
}
