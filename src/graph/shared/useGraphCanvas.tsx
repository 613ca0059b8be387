/** The place of a graph on the page, flat or deep; what it shows is told to its scene. */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react"
import type { ClickKeys } from "#core/navigation/links/linkClicks.tsx"
import type { GraphFilter, GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { useIsDark, useThemeSignature } from "#core/navigation/theme/themeStore.ts"
import { inBrackets } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import type { GraphSnapshot } from "../view/graphSnapshot.ts"
import { buildGraphPalette, type GraphPalette, nodeLooks } from "./graphPalette.ts"
import type { GraphProgress, GrowthPlan } from "./growth.ts"
import type { SceneData } from "./sceneGraph.ts"
import type { HandoffSlot } from "./viewHandover.ts"

// What the screen around a graph and the graph itself, flat or deep, expect of each other

export interface GraphCanvasHooks {
  /** A note was clicked. */
  readonly onOpen: (id: string, event: ClickKeys) => void
  /** The user selected a note of the global graph, or none. */
  readonly onSelect: (id: string | null) => void
  /** A note of a local graph was clicked twice. */
  readonly onRecenter: (id: string) => void
  /** Null once the growth has been replayed. */
  readonly onProgress: (progress: GraphProgress | null) => void
  readonly onPlayEnd: () => void
  /** The first notes are drawn. */
  readonly onReady: () => void
  readonly onError: (message: string) => void
}

/** Asking for the same note again is a new request. */
export interface NodeRequest {
  readonly id: string
  readonly revision: number
}

export interface GraphCanvas {
  setTheme(palette: GraphPalette): void
  setData(data: SceneData): void
  play(plan: GrowthPlan, pace: GraphPace): void
  stop(): void
  setPace(pace: GraphPace): void
  /** Also when the user has looked elsewhere. */
  showAll(): void
  /** Goes to the note and names it. */
  focus(id: string | null): void
  /** As if the note had been clicked. */
  selectNode(id: string): void
  /** Without waiting for the next frame. */
  drawNow(): void
  destroy(): void
}

export interface GraphCanvasProps
  extends Pick<GraphCanvasHooks, "onOpen" | "onSelect" | "onProgress" | "onPlayEnd">,
    Partial<Pick<GraphCanvasHooks, "onRecenter">> {
  readonly snapshot: GraphSnapshot
  /** What they let in may lie outside the picture. */
  readonly filters: GraphFilter
  /** Goes there and names the note. */
  readonly focus?: NodeRequest | undefined
  /** Selects the note. */
  readonly pick?: NodeRequest | undefined
  readonly playing: boolean
  readonly plan?: GrowthPlan | null | undefined
  readonly pace: GraphPace
  readonly handoff?: HandoffSlot | undefined
}

interface CanvasPlace {
  readonly container: HTMLElement
  readonly overlay: HTMLCanvasElement
  readonly hooks: GraphCanvasHooks
}

const failureText = (error: unknown): string =>
  translate("sigmaCanvas.cannotDisplayTheGraphEnableBrowserGraphics", {
    v0: error instanceof Error && error.message ? inBrackets(error.message) : "",
  })

/** Answers the scene, once it is there, the element that holds it, and whether there can't be one. */
export const useGraphCanvas = <Canvas extends GraphCanvas>(
  props: GraphCanvasProps,
  create: (place: CanvasPlace) => Canvas,
  { isDeep = false, hint }: { readonly isDeep?: boolean; readonly hint?: ReactNode } = {},
): readonly [Canvas | null, ReactNode, boolean] => {
  const { snapshot, filters, focus, pick, playing, plan, pace } = props
  useLanguage()
  const isDark = useIsDark()
  const theme = useThemeSignature()
  const container = useRef<HTMLDivElement>(null)
  const overlay = useRef<HTMLCanvasElement>(null)
  const [firstPick] = useState(pick)
  const [scene, setScene] = useState<Canvas | null>(null)
  const [error, setError] = useState("")
  const [isReady, setReady] = useState(false)

  const tellNotes = (canvas: Canvas) => {
    const style = getComputedStyle(document.documentElement)
    canvas.setTheme(buildGraphPalette(style, isDark))
    canvas.setData({ nodes: nodeLooks(snapshot.nodes, style, isDark), edges: snapshot.edges })
  }
  const latest = useRef({ ...props, create, tellNotes })
  latest.current = { ...props, create, tellNotes }

  // Before the page is painted: one graph may take the place of another, without an empty moment.
  useLayoutEffect(() => {
    let made: Canvas | null = null
    let isThere = true
    const start = () => {
      if (!isThere || !container.current || !overlay.current) return
      try {
        made = latest.current.create({
          container: container.current,
          overlay: overlay.current,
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
        latest.current.tellNotes(made)
        made.drawNow()
        setScene(made)
      } catch (failure) {
        setError(failureText(failure))
      }
    }
    // Not for a view that is gone again at once.
    queueMicrotask(start)
    return () => {
      isThere = false
      made?.destroy()
      setScene(null)
    }
  }, [])

  // In this order: there must be notes before their growth can be replayed.
  useEffect(() => {
    if (scene) tellNotes(scene)
  }, [scene, snapshot, isDark, theme])
  useEffect(() => scene?.showAll(), [scene, filters])
  useEffect(() => {
    if (playing && plan) scene?.play(plan, latest.current.pace)
    else scene?.stop()
  }, [scene, playing, plan])
  useEffect(() => scene?.setPace(pace), [scene, pace])
  useEffect(() => {
    if (pick && pick !== firstPick) scene?.selectNode(pick.id)
  }, [scene, pick])
  useEffect(() => {
    if (!focus) return
    scene?.focus(focus.id)
    return () => scene?.focus(null)
  }, [scene, focus])

  const element = (
    <div
      data-graph-canvas=""
      data-graph-3d={isDeep ? "" : undefined}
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
      {hint}
      {error && (
        <div className="absolute inset-x-4 top-14 mx-auto max-w-md">
          <InlineAlert kind="error">{error}</InlineAlert>
        </div>
      )}
    </div>
  )
  return [scene, element, scene === null && error !== ""]
}
