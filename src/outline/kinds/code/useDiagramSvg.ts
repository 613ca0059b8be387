import { useEffect, useId, useRef, useState } from "react"
import { useThemeSignature } from "#core/navigation/theme/themeStore.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { isChunkLoadError } from "#shared/lib/missingModule.ts"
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

/** Reports each kind of failure only once, as it may return with every key. */
const reportTikzFailure = ({ kind }: TikzProblem): void => {
  if (reported.has(kind)) return
  reported.add(kind)
  emitEvent("tikz.failed", { reason: kind })
}

/** When there is an error too, `svg` is the last drawing that succeeded. */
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

/** Gives the drawing a name for screen readers, unless its text defines one. */
const withName = (svg: string): string =>
  /^<svg[^>]* aria-label(?:ledby)?=/.test(svg)
    ? svg
    : svg.replace("<svg", `<svg aria-label="${translate("codeLanguages.mermaidDiagram")}"`)

/** How long to wait after the last key before drawing again; the first drawing is made at once. */
const pauseMs = { mermaid: 300, tikz: 500 }

/** The drawing of a text that may be edited meanwhile. */
export const useDiagramSvg = (lang: string, text: string, print = false): DrawnDiagram => {
  const id = `mermaid-${useId().replace(/[^A-Za-z0-9]/g, "")}`
  const isTikz = lang === "tikz"
  const theme = useThemeSignature()
  /**
   * TikZ drawings get their colours from a style sheet, and needn't be drawn anew for another
   * theme.
   */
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
