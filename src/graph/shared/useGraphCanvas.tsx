/** The element of a graph on the page, flat or deep. It passes its properties on to the graph's scene. */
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

// The interface between a graph and the screen around it

export interface GraphCanvasHooks {
  /** Called when a note should open after a click. */
  readonly onOpen: (id: string, event: ClickKeys) => void
  /** Called when the user selects a note in the graph of all notes, or null for none. */
  readonly onSelect: (id: string | null) => void
  /** Called when a note of a local graph was clicked twice. */
  readonly onRecenter: (id: string) => void
  /** Called with null once the growth has been replayed. */
  readonly onProgress: (progress: GraphProgress | null) => void
  readonly onPlayEnd: () => void
  /** Called when the first notes are drawn. */
  readonly onReady: () => void
  readonly onError: (message: string) => void
}

/** A request to go to a note. A new record with the same id is a new request. */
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
  /** Shows all notes, even if the user has moved the view. */
  showAll(): void
  /** Goes to the note and shows its title. */
  focus(id: string | null): void
  /** Selects the note as a click would. */
  selectNode(id: string): void
  /** Draws without waiting for the next frame. */
  drawNow(): void
  destroy(): void
}

export interface GraphCanvasProps
  extends Pick<GraphCanvasHooks, "onOpen" | "onSelect" | "onProgress" | "onPlayEnd">,
    Partial<Pick<GraphCanvasHooks, "onRecenter">> {
  readonly snapshot: GraphSnapshot
  /** The filters of the graph. The notes that they let through may lie outside of the visible part. */
  readonly filters: GraphFilter
  /** Goes to the note and shows its title. */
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

/** Returns the scene once it exists, the reference for its element, and whether it has failed. */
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

  // Runs before the page is painted, so that one graph replaces another without an empty moment.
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
    // Begins a moment later, since React may remove the view at once.
    queueMicrotask(start)
    return () => {
      isThere = false
      made?.destroy()
      setScene(null)
    }
  }, [])

  // The order matters: the notes must be there before their growth can be replayed.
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
