/**
 * Typesets formulas in TeX. The typesetter is large, so it is loaded with the first formula on the screen.
 */
import { useMemo, useSyncExternalStore } from "react"
import { mostRuns } from "#exchange/markdown/drawingLimits.ts"
import { splitMath } from "#exchange/markdown/formulas.ts"
import { createListeners } from "#shared/lib/listeners.ts"

type Typesetter = typeof import("katex").default

let typesetter: Typesetter | null = null
let loading: Promise<void> | null = null
const listeners = createListeners()

/** Copies the TeX of formulas and not their single signs. */
const copySources = (): void => {
  const selection = getSelection()
  for (const formula of document.querySelectorAll("[data-math=inline], [data-math=display]")) {
    if (!selection?.containsNode(formula, true)) continue
    const drawn = [...formula.childNodes]
    const fence = formula.getAttribute("data-math") === "display" ? "$$" : "$"
    const tex = formula.querySelector("annotation")?.textContent ?? ""
    const range = selection.getRangeAt(0)
    formula.replaceChildren(fence + tex + fence)
    // Otherwise a selection that ends in the formula would end before its new text.
    if (range.endContainer === formula) range.setEndAfter(formula)
    setTimeout(() => formula.replaceChildren(...drawn), 0)
  }
}

const fetchTypesetter = async (): Promise<void> => {
  try {
    const [module] = await Promise.all([import("katex"), import("katex/dist/katex.min.css")])
    typesetter = module.default
    document.addEventListener("copy", copySources)
    listeners.tell()
  } catch (error) {
    // The next formula on the screen tries again.
    loading = null
    console.error("The typesetter of formulas didn't load", error)
  }
}

export const loadMathTypesetter = (): Promise<void> => {
  loading ??= fetchTypesetter()
  return loading
}

const subscribe = (listener: () => void): (() => void) => {
  void loadMathTypesetter()
  return listeners.add(listener)
}

const loaded = (): Typesetter | null => typesetter

/** The typesetter, or null until it is loaded. */
const useMathTypesetter = (): Typesetter | null => useSyncExternalStore(subscribe, loaded, loaded)

type Typeset = { readonly html: string } | { readonly problem: string }

const typeset = (katex: Typesetter, tex: string, display: boolean): Typeset => {
  const options = {
    displayMode: display,
    throwOnError: true,
    strict: "ignore",
    trust: false,
    // In em. A wider stroke could cover the whole note.
    maxSize: 100,
  } as const
  try {
    return { html: katex.renderToString(tex, options) }
  } catch (error) {
    return { problem: error instanceof Error ? error.message : String(error) }
  }
}

interface MathSpanProps {
  readonly tex: string
  readonly display: boolean
  /** The length of the formula in the text. Without it, that of its usual form counts. */
  readonly rawLength?: number
}

export const MathSpan = ({ tex, display, rawLength }: MathSpanProps) => {
  const katex = useMathTypesetter()
  const result = useMemo(() => katex && typeset(katex, tex, display), [katex, tex, display])
  const fence = display ? "$$" : "$"
  const source = fence + tex + fence
  const length = { "data-math-len": rawLength ?? source.length }
  if (!result) {
    return (
      <span data-math="loading" {...length}>
        {source}
      </span>
    )
  }
  if ("problem" in result) {
    return (
      <span data-math="error" {...length} title={result.problem} className="text-destructive">
        {source}
      </span>
    )
  }
  return (
    <span
      data-math={display ? "display" : "inline"}
      {...length}
      className={display ? "block overflow-x-auto overflow-y-hidden py-1" : undefined}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: The typesetter escapes what it is given.
      dangerouslySetInnerHTML={{ __html: result.html }}
    />
  )
}

export const MathText = ({ text }: { readonly text: string }) => {
  const pieces = useMemo(() => splitMath(text), [text])
  if (pieces.length > mostRuns || pieces.every(piece => "text" in piece)) return text
  return pieces.map((piece, index) =>
    "text" in piece ? <span key={index}>{piece.text}</span> : <MathSpan key={index} {...piece} />,
  )
}
