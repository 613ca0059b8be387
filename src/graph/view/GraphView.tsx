/** The screen around a graph, either of all notes or of one note's surroundings. */
import { Expand, Shrink, Square, Waypoints } from "lucide-react"
import { useCallback, useEffect, useRef, useState } from "react"
import {
  type ClickKeys,
  isNewTabGesture,
  openObjectFromEventClosingPanel,
  openObjectInBackgroundTab,
} from "#core/navigation/links/linkClicks.tsx"
import {
  graphFiltersPref,
  graphPacePref,
  graphShapePref,
  graphSoundPref,
} from "#core/navigation/notes/viewPreferences.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { currentPref, setPref, usePref } from "#data/prefs/preference.ts"
import { useGraphConnections } from "#data/store/graphConnections.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import { LazyBoundary } from "#model/i18n/LazyBoundary.tsx"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { setGraphCenter } from "#model/store/graphCenter.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { EmptyState, LoadingView } from "#shared/controls/Placeholders.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import GlobalCanvas from "../canvas2d/GlobalCanvas.tsx"
import { buildGrowthPlan, type GraphProgress, type GrowthPlan } from "../shared/growth.ts"
import type { NodeRequest } from "../shared/useGraphCanvas.tsx"
import { type FlatLayout, type HandoffSlot, resolveShownShape } from "../shared/viewHandover.ts"
import { FullscreenButton } from "./FullscreenButton.tsx"
import { GraphFindPopover } from "./GraphFindPopover.tsx"
import { BrainWalkHint, GraphSettingsPopover } from "./GraphSettingsPopover.tsx"
import { useGraphSnapshot } from "./graphSnapshot.ts"
import { stopFly, useFlight } from "./useFlight.ts"
import { useFullscreen } from "./useFullscreen.ts"
import { useLazyCanvas } from "./useLazyCanvas.ts"

/**
 * Shared by all clicks and created on the first one that sounds, since browsers may hold back
 * audio that starts without a user action.
 */
let audio: AudioContext | null = null

/** Plays a short sound of a drop, for clicks on notes. */
const playClickSound = (): void => {
  if (document.visibilityState !== "visible") return
  try {
    audio ??= new AudioContext()
    // A browser may keep a context suspended until a user gesture; a refused resume only costs the
    // sound.
    if (audio.state === "suspended") audio.resume().catch(() => {})
    // Starting 5 ms ahead keeps the first values from lying in the past when they are scheduled.
    const start = audio.currentTime + 0.005
    const tone = audio.createOscillator()
    const volume = audio.createGain()
    tone.frequency.setValueAtTime(900, start)
    tone.frequency.exponentialRampToValueAtTime(260, start + 0.07)
    // An exponential ramp can't start from or reach zero, so 0.0001 stands for silence. The volume
    // peaks 5 ms in and fades out by 70 ms, while the pitch falls from 900 to 260 Hz.
    volume.gain.setValueAtTime(0.0001, start)
    volume.gain.exponentialRampToValueAtTime(0.35, start + 0.005)
    volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.07)
    tone.connect(volume).connect(audio.destination)
    tone.start(start)
    // Stops 20 ms after the fade, so the cut is not heard.
    tone.stop(start + 0.09)
  } catch {
    // The browser may refuse to play sounds.
  }
}

/**
 * Upper end of the local depth, which starts at 1; the two buttons below turn off at 1 and 2.
 */
const maxLocalDepth = 2

const openFromGlobalGraph = (id: string, event: ClickKeys): void => {
  if (isNewTabGesture(event)) openObjectInBackgroundTab(id)
  else openInPanel(id, null, "current")
}

const countText = (notes: number, links: number): string =>
  `${translate("messages.objects", { count: notes })} · ${translate("messages.edges", { count: links })}`

/**
 * Before the canvas reports its first progress, the text stands at the first note: with 120 notes
 * in the plan, "1 / 120".
 */
const growthText = (plan: GrowthPlan, progress: GraphProgress | null): string =>
  progress
    ? `${dayOfTime(progress.time)} · ${formatNumber(progress.shown)} / ${formatNumber(progress.total)}`
    : `1 / ${formatNumber(plan.order.length)}`

const Banner = ({
  error,
  onRetry,
}: {
  readonly error?: string | undefined
  readonly onRetry: () => void
}) => {
  const isUnsaved = useOutlineStore(({ saveState }) => saveState === "error")
  if (!error && !isUnsaved) return null
  return (
    <div className="absolute start-3 top-3 z-10 grid max-w-[min(26rem,calc(100%-1.5rem))] gap-2">
      {error && (
        <InlineAlert
          kind="error"
          action={
            <Button size="sm" onClick={onRetry}>
              {translate("common.retry")}
            </Button>
          }
        >
          {translate("graphView.couldNotLoadConnections")}
        </InlineAlert>
      )}
      {isUnsaved && (
        <InlineAlert kind="warning">
          {translate("graphView.contentCouldNotBeSavedConnectionsReflect")}
        </InlineAlert>
      )}
    </div>
  )
}

/**
 * Throws while rendering, because an error boundary catches errors from the render of its children
 * and doesn't notice one that merely sits in state.
 */
const Failure = ({ error }: { readonly error: unknown }): never => {
  throw error
}

interface GraphViewProps {
  /** The note whose surroundings are shown. Without one, the graph shows all notes. */
  readonly center?: string
  /** The note in the main area. */
  readonly current?: string | null
}

/**
 * Holds a request to the canvas as a value. The revision grows with each call, so asking for the
 * same note twice gives revisions 1 and 2 and thus a new object, which an effect can tell apart.
 */
const useRequest = () => {
  const [request, setRequest] = useState<NodeRequest>()
  const ask = useCallback(
    (id: string) => setRequest(last => ({ id, revision: (last?.revision ?? 0) + 1 })),
    [],
  )
  return [request, ask] as const
}

/**
 * The scope follows from center alone, and filters, shapes, clicks and controls follow from the
 * scope. Data flows from the connections through the snapshot to whichever canvas is drawn, and
 * the canvas reports selections, openings and progress back through the callbacks in canvasProps.
 */
const GraphView = ({ center, current }: GraphViewProps) => {
  useLanguage()
  const scope = center === undefined ? "global" : "local"
  const isGlobal = scope === "global"
  // Kept in state, not in a ref, so that a new render passes the element to the popovers and the
  // flight once it exists.
  const [section, setSection] = useState<HTMLElement | null>(null)
  const { fullscreen, enter, exit } = useFullscreen()
  const [depth, setDepth] = useState(1)
  const filters = usePref(graphFiltersPref, value => value[scope])
  const { connections, ready, error, retry } = useGraphConnections()
  const snapshot = useGraphSnapshot({ ...filters, connections, center, depth })
  const { nodes, edges } = snapshot
  const title = useOutlineStore(({ objects }) => objects.get(center ?? "")?.title)

  // One slot for the whole life of the view, passed to the flat and the deep canvas alike, so it
  // outlasts the switch between them.
  const [handoff] = useState<HandoffSlot>(() => ({ current: null }))
  const [focusRequest, requestFocus] = useRequest()
  const [pickRequest, requestPick] = useRequest()

  const [pace, setPace] = useState(() => graphPacePref.read())
  // A plan means that the growth is playing; null means it isn't.
  const [plan, setPlan] = useState<GrowthPlan | null>(null)
  const [progress, setProgress] = useState<GraphProgress | null>(null)
  const stopPlaying = () => {
    setPlan(null)
    setProgress(null)
  }

  // The local graph ignores the chosen shape, so it stays flat and doesn't ask for the deep
  // canvas.
  const shape = usePref(graphShapePref, value => (isGlobal ? value : "classic"))
  const { DeepCanvas, failure } = useLazyCanvas(shape === "3d")
  // The shape drawn last, which may trail the chosen one while one canvas hands over to the other.
  const [lastShape, setShownShape] = useState(shape)
  // Until the deep graph has loaded, there is none that could hand over to a flat one.
  const before = lastShape === "3d" && !DeepCanvas ? shape : lastShape
  const shownShape = resolveShownShape(shape, before, {
    playing: plan !== null,
    ready3D: DeepCanvas !== null,
  })
  // React renders again at once when state is set during render. The comparison ends that loop, so
  // resolveShownShape has to settle on a value when given its own result.
  if (shownShape !== lastShape) setShownShape(shownShape)
  const flying = useFlight(isGlobal ? section : null)
  const onFlattened = (layout: FlatLayout) => {
    // The user may have chosen another shape during the flattening; a layout that is no longer
    // wanted is dropped.
    if (layout === shape) setShownShape(layout)
  }

  const open = (id: string, event: ClickKeys) => {
    const isAside = isNewTabGesture(event)
    if (isGlobal) {
      // In full screen a click goes on in the graph. The note opens when the user leaves full screen.
      if (!fullscreen || isAside) openFromGlobalGraph(id, event)
      return
    }
    // Leaving full screen first uncovers the note that opens next. A new-tab click leaves the full
    // screen as it is.
    if (fullscreen && !isAside) exit()
    openObjectFromEventClosingPanel(id, event)
  }
  const lastSelected = useRef<string | null>(null)
  const onSelect = (id: string | null) => {
    if (!isGlobal) return
    // Remembers null as well, so after a note is released, leaving full screen opens nothing.
    lastSelected.current = id
    // Reads the preference at the click, so the view needn't render again when the sound is
    // switched.
    if (id && currentPref(graphSoundPref)) playClickSound()
  }
  const wasFullscreen = useRef(false)
  // Acts only on the step from full screen to normal. The ref still holds the value of the
  // previous run when it is compared, so it must be updated last; on mount it is false and nothing
  // opens.
  useEffect(() => {
    if (isGlobal && wasFullscreen.current && !fullscreen && lastSelected.current) {
      openInPanel(lastSelected.current, null, "current")
    }
    wasFullscreen.current = fullscreen
  }, [fullscreen])

  const canvasProps = {
    snapshot,
    filters,
    focus: focusRequest,
    pick: pickRequest,
    playing: plan !== null,
    plan,
    pace,
    onProgress: setProgress,
    onPlayEnd: stopPlaying,
    onOpen: open,
    onSelect,
    handoff,
  }
  // A failure wins over every shape. Otherwise flat shapes draw at once, and "3d" shows a loading
  // view until DeepCanvas has arrived.
  const canvas = failure ? (
    <LazyBoundary>
      <Failure error={failure.error} />
    </LazyBoundary>
  ) : shownShape !== "3d" ? (
    <GlobalCanvas
      {...canvasProps}
      center={center}
      current={current}
      layout={shownShape}
      onRecenter={id => {
        if (id !== center) setGraphCenter(id)
      }}
    />
  ) : DeepCanvas ? (
    <DeepCanvas
      {...canvasProps}
      flattenTo={shape === "3d" ? null : shape}
      onFlattened={onFlattened}
      flying={flying}
      onFlyEnd={stopFly}
    />
  ) : (
    <LoadingView />
  )

  // While the graph grows, the canvas's progress replaces the totals of the snapshot, so the
  // number follows what is drawn.
  const count = ready
    ? countText(progress?.shown ?? nodes.length, progress?.links ?? edges.length)
    : translate("graphView.loadingConnections")
  const name = translate(isGlobal ? "appSidebar.globalGraph" : "graphView.noteGraph")
  return (
    <section
      ref={setSection}
      tabIndex={-1}
      aria-label={name}
      data-note-visualization=""
      data-visualization-fullscreen={fullscreen ? "" : undefined}
      className={classNames(
        "flex min-h-0 flex-1 flex-col outline-none",
        fullscreen ? "fixed inset-0 z-40 bg-background" : "relative h-full",
      )}
    >
      <h1 className="sr-only">{isGlobal ? name : title}</h1>
      <p role="status" data-graph-count="" className="sr-only">
        {count}
      </p>
      <Banner error={error} onRetry={retry} />
      {!ready && !error && (
        // Hidden from screen readers, since the status above says the same.
        <p aria-hidden className="skeleton m-auto text-compact text-muted-foreground">
          {count}
        </p>
      )}
      {ready && nodes.length === 0 && (
        <EmptyState icon={Waypoints} className="m-auto px-6">
          {translate("graphView.noObjectsInThisScopeTryIncluding")}
        </EmptyState>
      )}
      {ready && nodes.length > 0 && canvas}

      <div
        className={classNames(
          "pointer-events-none absolute inset-x-3 flex items-end justify-between gap-3 *:pointer-events-auto",
          // The panel already keeps clear of the bar at the bottom of a phone.
          isGlobal || fullscreen ? "bottom-[max(0.75rem,env(safe-area-inset-bottom))]" : "bottom-3",
        )}
      >
        <div className="grid justify-items-start gap-2">
          {ready && nodes.length > 1 && !plan && !flying && <BrainWalkHint kind={scope} />}
          {!isGlobal && (
            <div className="flex rounded-lg bg-background/85">
              <IconButton
                label={translate("graphView.showLess")}
                disabled={depth === 1}
                onClick={() => setDepth(depth - 1)}
              >
                <Shrink aria-hidden />
              </IconButton>
              <IconButton
                label={translate("graphView.showMore")}
                disabled={depth === maxLocalDepth}
                onClick={() => setDepth(depth + 1)}
              >
                <Expand aria-hidden />
              </IconButton>
            </div>
          )}
          {plan && (
            <div className="flex items-center gap-1.5 rounded-lg bg-background/85 ps-2.5 text-compact tabular-nums">
              <span data-graph-growth="">{growthText(plan, progress)}</span>
              <IconButton label={translate("graphView.stop")} onClick={stopPlaying}>
                <Square aria-hidden />
              </IconButton>
            </div>
          )}
        </div>
        <div className="flex rounded-lg bg-background/85">
          <GraphFindPopover
            host={section}
            nodes={nodes}
            onPick={(id, keys) => {
              // In the global graph a find sends a pick to the canvas and opens the note too,
              // except in full screen, where open does nothing on a plain choice. The local graph
              // only asks for the focus; opening has its own button there.
              if (isGlobal) {
                requestPick(id)
                open(id, keys)
              } else requestFocus(id)
            }}
            onOpen={isGlobal ? undefined : open}
          />
          <GraphSettingsPopover
            host={section}
            scope={scope}
            count={count}
            pace={pace}
            onPace={next => {
              setPace(next)
              setPref(graphPacePref, next)
            }}
            canPlay={ready && !plan && nodes.length > 1}
            onPlay={() => {
              // Clears what an earlier run may have left, so the counter begins at 1 again.
              setProgress(null)
              // The plan is built from the snapshot of this moment; later changes to the notes
              // don't rebuild it.
              setPlan(buildGrowthPlan(snapshot))
            }}
          />
          <FullscreenButton fullscreen={fullscreen} enter={enter} exit={exit} />
        </div>
      </div>
    </section>
  )
}

export const GraphScreen = () => <GraphView />

/** The graph in the panel, which shows the surroundings of one note. */
export const LocalGraph = ({
  objectId,
  mainId,
}: {
  /**
   * Becomes the center, so its presence makes the view local.
   */
  readonly objectId: string
  readonly mainId: string | null
}) => <GraphView center={objectId} current={mainId} />
