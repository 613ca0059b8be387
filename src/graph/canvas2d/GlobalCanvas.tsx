import { useEffect, useRef, useState } from "react"
import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { useIsDark, useThemeSignature } from "#core/navigation/theme/useTheme.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import type { GraphCanvasHooks, NodeRequest } from "../shared/graphCanvas.ts"
import { buildGraphPalette, nodeLooks } from "../shared/graphPalette.ts"
import type { GrowthPlan } from "../shared/growthPlan.ts"
import type { HandoffSlot } from "../shared/viewHandover.ts"
import type { GraphSnapshot } from "../view/graphSnapshot.ts"
import { type FlatLayout, GraphCanvas2D } from "./graphCanvas2D.ts"

export interface GlobalCanvasProps
  extends Pick<GraphCanvasHooks, "onOpen" | "onSelect" | "onProgress" | "onPlayEnd">,
    Partial<Pick<GraphCanvasHooks, "onRecenter">> {
  readonly snapshot: GraphSnapshot
  /** The note that a local graph is about. */
  readonly center?: string | undefined
  /** Beside a local graph: the note in the main area. */
  readonly current?: string | null | undefined
  readonly layout: FlatLayout
  /** Goes there and names the note. */
  readonly focus?: NodeRequest | undefined
  /** Selects the note. */
  readonly pick?: NodeRequest | undefined
  readonly playing: boolean
  readonly plan?: GrowthPlan | null | undefined
  readonly pace: GraphPace
  readonly handoff?: HandoffSlot | undefined
}

const failureText = (error: unknown): string =>
  translate("sigmaCanvas.cannotDisplayTheGraphEnableBrowserGraphics", {
    v0: error instanceof Error && error.message ? `（${error.message}）` : "",
  })

/** The place of a flat graph on the page; what it shows is told to the scene. */
const GlobalCanvas = (props: GlobalCanvasProps) => {
  const { snapshot, center, current, layout, focus, pick, playing, plan, pace } = props
  useLanguage()
  const isDark = useIsDark()
  const theme = useThemeSignature()
  const container = useRef<HTMLDivElement>(null)
  const overlay = useRef<HTMLCanvasElement>(null)
  const latest = useRef(props)
  latest.current = props
  const [firstPick] = useState(pick)
  const [scene, setScene] = useState<GraphCanvas2D | null>(null)
  const [error, setError] = useState("")
  const [isReady, setReady] = useState(false)

  useEffect(() => {
    let made: GraphCanvas2D | null = null
    let isThere = true
    const create = () => {
      if (!isThere || !container.current || !overlay.current) return
      try {
        made = new GraphCanvas2D({
          container: container.current,
          overlay: overlay.current,
          layout,
          center,
          slot: latest.current.handoff,
          hooks: {
            onOpen: (id, event) => latest.current.onOpen(id, event),
            onSelect: id => latest.current.onSelect(id),
            onRecenter: id => latest.current.onRecenter?.(id),
            onProgress: progress => latest.current.onProgress(progress),
            onPlayEnd: () => latest.current.onPlayEnd(),
            onReady: () => setReady(true),
            onError: setError,
          },
        })
        setScene(made)
      } catch (failure) {
        setError(failureText(failure))
      }
    }
    // Not for a view that is gone again at once.
    queueMicrotask(create)
    return () => {
      isThere = false
      made?.destroy()
      setScene(null)
    }
  }, [])

  // In this order: there must be notes before their growth can be replayed.
  useEffect(() => scene?.setLayout(layout), [scene, layout])
  useEffect(() => {
    if (!scene) return
    const style = getComputedStyle(document.documentElement)
    scene.setTheme(buildGraphPalette(style, isDark))
    scene.setData({ nodes: nodeLooks(snapshot.nodes, style, isDark), edges: snapshot.edges })
  }, [scene, snapshot, isDark, theme])
  useEffect(() => {
    if (playing && plan) scene?.play(plan, latest.current.pace)
    else scene?.stop()
  }, [scene, playing, plan])
  useEffect(() => scene?.setPace(pace), [scene, pace])
  useEffect(() => {
    if (pick && pick !== firstPick) scene?.selectNode(pick.id)
  }, [scene, pick])
  useEffect(() => {
    if (center !== undefined) scene?.mark(current ?? null)
  }, [scene, center, current, snapshot])
  useEffect(() => {
    if (!focus) return
    scene?.focus(focus.id)
    return () => scene?.focus(null)
  }, [scene, focus])

  return (
    <div
      data-graph-canvas=""
      data-graph-ready={isReady && !error}
      className="relative min-h-0 flex-1 overflow-hidden"
    >
      <div
        ref={container}
        // The keys that it knows are for the selected note.
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it is a picture that takes keys.
        tabIndex={0}
        role="application"
        aria-label={translate("sigmaCanvas.graphCanvas")}
        onPointerDown={({ currentTarget }) => currentTarget.focus({ preventScroll: true })}
        className="absolute inset-0 touch-none outline-none select-none"
      />
      <canvas
        ref={overlay}
        aria-hidden
        className="pointer-events-none absolute inset-0 size-full"
      />
      {error && (
        <div className="absolute inset-x-4 top-14 mx-auto max-w-md">
          <InlineAlert kind="error">{error}</InlineAlert>
        </div>
      )}
    </div>
  )
}

export default GlobalCanvas
