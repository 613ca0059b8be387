import { useEffect, useId, useRef, useState } from "react"
import { useThemeSignature } from "#core/navigation/theme/themeStore.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { isChunkLoadError } from "#model/i18n/LazyBoundary.tsx"
import { translate } from "#model/i18n/translate.ts"
import { renderMermaid } from "./mermaidRender.ts"
import type { TikzProblem } from "./tikz/tikzDocument.ts"
import type { TikzResult } from "./tikz/tikzEngine.ts"

const tikzProblemMessage = (problem: TikzProblem): string => {
  if (problem.kind === "nonAscii") return translate("codeBlock.tikzNonAscii")
  if (problem.kind === "timeout") return translate("codeBlock.tikzTimeout")
  if (problem.kind === "load") return translate("codeBlock.tikzLoadFailed")
  return problem.message || translate("codeBlock.tikzUnknownError")
}

const reported = new Set<TikzProblem["kind"]>()

/** Each kind once, since every key may bring the same again. */
const reportTikzFailure = ({ kind }: TikzProblem): void => {
  if (reported.has(kind)) return
  reported.add(kind)
  emitEvent("tikz.failed", { reason: kind })
}

/** With both, the drawing is the last one that could be drawn. */
export interface DrawnDiagram {
  readonly svg: string | null
  readonly error: string | null
}

const nothing: DrawnDiagram = { svg: null, error: null }

const mermaidProblem = (error: unknown): string => {
  if (isChunkLoadError(error)) return translate("codeBlock.mermaidNotLoaded")
  return (error instanceof Error ? error.message : String(error)).split("\n")[0]!
}

const drawTikz = async (text: string): Promise<TikzResult> => {
  try {
    const [{ renderTikz }, { loadFontsOf }] = await Promise.all([
      import("./tikz/tikzEngine.ts"),
      import("./tikz/tikzFonts.ts"),
    ])
    const result = await renderTikz(text)
    if ("svg" in result) await loadFontsOf(result.svg)
    return result
  } catch (error) {
    console.warn("The TeX engine didn't load", error)
    return { problem: { kind: "load" } }
  }
}

/** Drawings have a name of their own only where their text gives them one. */
const withName = (svg: string): string =>
  /^<svg[^>]* aria-label(?:ledby)?=/.test(svg)
    ? svg
    : svg.replace("<svg", `<svg aria-label="${translate("codeLanguages.mermaidDiagram")}"`)

/** After the last change, once there is a drawing. */
const pauseMs = { mermaid: 300, tikz: 500 }

/** Keeps up with the text while it is written. */
export const useDiagramSvg = (lang: string, text: string, print = false): DrawnDiagram => {
  const id = `mermaid-${useId().replace(/[^A-Za-z0-9]/g, "")}`
  const isTikz = lang === "tikz"
  const theme = useThemeSignature()
  /** A style sheet gives the others their colours. */
  const look = isTikz ? "" : theme
  const [drawn, setDrawn] = useState(nothing)
  const hasDrawing = useRef(false)
  hasDrawing.current = drawn.svg !== null

  useEffect(() => {
    if (!text.trim()) {
      setDrawn(nothing)
      return
    }
    let isLatest = true
    const fail = (error: string) => setDrawn(({ svg }) => ({ svg, error }))
    const draw = async () => {
      if (isTikz) {
        const result = await drawTikz(text)
        if (!isLatest) return
        if ("svg" in result) return setDrawn({ svg: result.svg, error: null })
        reportTikzFailure(result.problem)
        return fail(tikzProblemMessage(result.problem))
      }
      try {
        const svg = withName(await renderMermaid(id, text, { print }))
        if (isLatest) setDrawn({ svg, error: null })
      } catch (error) {
        if (isLatest) fail(mermaidProblem(error))
      }
    }
    const pause = isTikz ? pauseMs.tikz : pauseMs.mermaid
    const timer = setTimeout(draw, hasDrawing.current ? pause : 0)
    return () => {
      isLatest = false
      clearTimeout(timer)
    }
  }, [id, isTikz, text, print, look])
  return drawn
}
