/** The health check: a score for all notes, its history, and the notes that would improve it. */
import { useEffect, useMemo, useRef, useState } from "react"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { useGraphConnections } from "#data/store/graphConnections.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { useTagRefs } from "../collections/tags/tagUsage.ts"
import { curvePoints, HealthCurve } from "./HealthCurve.tsx"
import { HealthHeader } from "./HealthHeader.tsx"
import { HealthNotes, type ListChoice } from "./HealthNotes.tsx"
import {
  computeHealthReport,
  type HealthList,
  type HealthReport,
  snapshotOfReport,
} from "./healthReport.ts"
import {
  appendHealthSnapshot,
  healthHistory,
  healthVersion,
  snapshotDelta,
  snapshotOnOrBefore,
} from "./healthScores.ts"

/**
 * The answer to which objects have text, as the score needs it: hasContent is a lookup in ids.
 */
interface Contents {
  readonly ids: ReadonlySet<string>
  /** Set if the server could not say which notes have text, so that all notes count as written. */
  readonly partial: boolean
}

/**
 * One entry for the whole module, so that mounting the page again at the same data version reuses
 * the answer. It holds the promise and not the result, so callers that come while the request is
 * still running share it too.
 */
let cached: { readonly version: number; readonly contents: Promise<Contents> } | null = null

/**
 * Returns the cached promise if it belongs to the given version, otherwise asks the store and
 * replaces the entry. A failure reaches the caller through the returned promise, while the cache
 * drops the entry by itself.
 */
const readContents = (version: number): Promise<Contents> => {
  if (cached?.version === version) return cached.contents
  const contents = dataStore.objectsWithNotesContent().then(({ objectIds, fallback }) => ({
    ids: new Set(objectIds),
    partial: fallback === true,
  }))
  // Kept as an object of its own, since forget compares by identity. If version 7 fails after
  // version 8 has taken its place, the entry of version 8 must stay.
  const entry = { version, contents }
  cached = entry
  const forget = () => {
    if (cached === entry) cached = null
  }
  // A partial or failed answer is used by those already waiting, but isn't kept, so the next call
  // for this version asks again. Passing forget as the second handler also keeps this side chain
  // from ending in an unhandled rejection.
  contents.then(({ partial }) => partial && forget(), forget)
  return contents
}

/**
 * What the page can show. With neither a report nor an error, something is still loading.
 */
interface ShownHealth {
  readonly report: HealthReport | null
  readonly partial: boolean
  readonly error: boolean
}

/**
 * Joins link connections, tag references, stored objects and the set of written notes into one
 * report. It stays null until all the sources have arrived, and becomes null again when one of
 * them is broken.
 */
const useHealthReport = (): ShownHealth => {
  const { connections, ready, error } = useGraphConnections()
  const { rows, failed: haveTagsFailed } = useTagRefs()
  const objects = useOutlineStore(state => state.objects)
  const version = useOutlineStore(({ dataVersion }) => dataVersion)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const classes = useStoredClasses()
  const today = useToday()
  const [contents, setContents] = useState<Contents | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    // While the outline loads, nothing is requested. The effect runs again once isLoading turns
    // false.
    if (isLoading) return
    // Belongs to this run of the effect. After a change of version or an unmount the cleanup
    // clears it, so a slow answer for an older version can't overwrite a newer one. The former
    // contents stay in place meanwhile, and with them the report.
    let isWanted = true
    readContents(version).then(
      next => {
        if (!isWanted) return
        setContents(next)
        setFailed(false)
      },
      () => isWanted && setFailed(true),
    )
    return () => {
      isWanted = false
    }
  }, [version, isLoading])
  // The identity of the report matters: useSavedSnapshot takes a new object for a new attempt at
  // saving. The classes aren't read inside, but customClassIds() takes no argument, so they are
  // listed to compute again when the stored classes change.
  const report = useMemo(
    () =>
      ready && rows && contents
        ? computeHealthReport({
            objects,
            connections,
            hasContent: id => contents.ids.has(id),
            customClassIds: customClassIds(),
            today,
            tagRefs: rows,
          })
        : null,
    [ready, rows, contents, objects, connections, classes, today],
  )
  // Failed tags count only as long as there are no rows. With rows at hand the report can still be
  // computed, so it stays visible.
  const isBroken = Boolean(error) || hasFailed || (haveTagsFailed && !rows)
  return {
    report: isBroken ? null : report,
    partial: contents?.partial ?? false,
    error: isBroken,
  }
}

const saveDelay = 2000

/** Stores the score of each day, which is that of its last change. */
const useSavedSnapshot = (report: HealthReport | null, today: string): void => {
  // Until the stored history is ready, a missing entry for today would prove nothing, so the
  // effect below waits for it.
  const { value: history, ready } = useStateStore(healthHistory.store, state => state)
  const isSaved = useOutlineStore(({ saveState }) => saveState === "saved")
  /**
   * The last report whose score was to be saved. If that failed, it isn't tried again until the
   * notes change.
   */
  const tried = useRef<HealthReport | null>(null)
  // A change of any dependency cancels the waiting timer, so a burst of edits leads to one write,
  // two seconds after the last new report. It also waits until the outline itself is saved.
  useEffect(() => {
    if (!report || !ready || !isSaved || tried.current === report) return
    const known = history.find(({ date }) => date === today)
    // The same total under the same version needs no write. If the version differs, today's score
    // is stored again even with an equal total.
    if (known?.total === report.total && known.version === healthVersion) return
    const timer = setTimeout(() => {
      // Marked when the timer fires and not when it is set. Otherwise a timer cancelled by the
      // cleanup would count as an attempt, and this report would be left unsaved.
      tried.current = report
      void appendHealthSnapshot(snapshotOfReport(report, today))
    }, saveDelay)
    return () => clearTimeout(timer)
  }, [report, ready, isSaved, history, today])
}

const Health = ({ report }: { readonly report: HealthReport }) => {
  const today = useToday()
  const history = useStateStore(healthHistory.store, ({ value }) => value)
  const [choice, setChoice] = useState<ListChoice>({ list: "isolated" })
  const choose = (list: HealthList) => setChoice({ list })
  const lists = useRef<HTMLElement>(null)
  // Built from the report on screen and not from the history, so the differences follow an edit
  // before its score is stored.
  const now = snapshotOfReport(report, today)
  // Compares with the day that many days back: on the 10th, since(7) asks for the 3rd. The result
  // is undefined if there is nothing to compare with.
  const since = (days: number) =>
    snapshotDelta(now, snapshotOnOrBefore(history, addDays(today, -days)))
  const curve = useMemo(
    () => curvePoints(history, today, healthVersion, report.total),
    [history, today, report.total],
  )
  return (
    <>
      <HealthHeader
        report={report}
        selected={choice.list}
        yesterday={since(1)}
        week={since(7)}
        onSelect={next => {
          // A new object even for the list already selected, which makes HealthNotes start again
          // from its first page. Scrolling belongs to the header alone, as the buttons inside
          // HealthNotes are already next to the list.
          choose(next)
          const behavior = prefersReducedMotion() ? "auto" : "smooth"
          lists.current?.scrollIntoView({ block: "start", behavior })
        }}
      />
      <HealthCurve curve={curve} />
      <HealthNotes ref={lists} report={report} choice={choice} onSelect={choose} />
    </>
  )
}

export const HealthCheckPage = () => {
  useLanguage()
  const today = useToday()
  const { report, partial, error } = useHealthReport()
  // A partial report is shown but not stored: it counts all notes as written, and such a score
  // would distort the history.
  useSavedSnapshot(partial ? null : report, today)
  return (
    <section data-health-check="" className="mx-auto max-w-200">
      <h1 className="mb-5 page-title">{translate("healthCheck.title")}</h1>
      {error && (
        <InlineAlert
          kind="error"
          action={
            <Button size="sm" look="outline" onClick={() => window.location.reload()}>
              {translate("healthCheck.reload")}
            </Button>
          }
        >
          {translate("healthCheck.readFailed")}
        </InlineAlert>
      )}
      {!error && !report && (
        <p className="text-sm text-muted-foreground">{translate("healthCheck.loading")}</p>
      )}
      {report && partial && (
        <p role="status" className="mb-4 text-compact text-muted-foreground">
          {translate("healthCheck.partialData")}
        </p>
      )}
      {report && <Health report={report} />}
    </section>
  )
}
