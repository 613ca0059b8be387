/** Draws TikZ with a TeX engine that runs in a worker. */

import DOMPurify from "dompurify"
import core from "node-tikzjax/tex/core.dump.gz?url"
import wasm from "node-tikzjax/tex/tex.wasm.gz?url"
import files from "node-tikzjax/tex/tex_files.tar.gz?url"
import { hashText } from "#shared/lib/hashText.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { type TikzProblem, tikzDocument, tikzProblemFromLog } from "./tikzDocument.ts"

// Making drawings safe to show, as anybody may have written their text

/**
 * Gives the ids in a drawing a prefix of their own. TikZ counts from one in every drawing, and a
 * page may show several.
 */
export const scopeSvgIds = (svg: string): string => {
  const suffixes = new Set([...svg.matchAll(/\sid=["']pgf([\w:.-]+)["']/g)].map(([, id]) => id!))
  if (!suffixes.size) return svg
  // The longest ids come first in the pattern, or "pgf1" would match within "pgf12".
  const longestFirst = [...suffixes].sort((a, b) => b.length - a.length)
  const ids = new RegExp(`pgf(${longestFirst.join("|").replaceAll(".", "\\.")})`, "g")
  return svg.replace(ids, `pgf${hashText(svg).toString(36)}-$1`)
}

const localUrl = /^url\(\s*["']?#[\w:.-]+["']?\s*\)$/i

/**
 * Whether the attribute would make the browser load something from elsewhere, in whatever way the
 * address is written.
 */
const leadsOut = (name: string, value: string): boolean => {
  if (name === "href" || name === "xlink:href") return !value.trim().startsWith("#")
  const calls = value.match(/url\s*\([^)]*\)?/gi) ?? []
  return value.includes("\\") || calls.some(call => !localUrl.test(call))
}

let purify: typeof DOMPurify | null = null

/** An instance of its own, since hooks apply to everything that an instance sanitises. */
const purifier = (): typeof DOMPurify => {
  if (purify) return purify
  purify = DOMPurify(window)
  purify.addHook("afterSanitizeAttributes", element => {
    for (const { name, value } of [...element.attributes]) {
      if (leadsOut(name, value)) element.removeAttribute(name)
    }
  })
  return purify
}

/** Null when nothing safe remains. */
const sanitizeTikzSvg = (markup: string): string | null => {
  const svg = scopeSvgIds(markup).replaceAll("&#173;", "&#172;")
  const safe = purifier().sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    // Patterns need `use`; `leadsOut` limits it to parts of the drawing itself.
    ADD_TAGS: ["use"],
    ADD_ATTR: ["href", "xlink:href"],
    FORBID_TAGS: ["style", "foreignObject", "image", "feImage", "a", "script"],
    RETURN_DOM_FRAGMENT: true,
  })
  return safe?.querySelector("svg")?.outerHTML ?? null
}

export const fetchBytes = async (url: string): Promise<ArrayBuffer> => {
  const response = await fetch(url)
  if (!response.ok) throw new Error(`${response.status} ${url}`)
  return response.arrayBuffer()
}

export interface TexJob {
  readonly id: number
  readonly input: string
}

/** The drawing, or the log of TeX when there is none. */
export type TexAnswer = { readonly svg: string } | { readonly log: readonly string[] }

type WorkerMessage =
  | ({ readonly id: number } & TexAnswer)
  | { readonly type: "ready" | "failed"; readonly message?: string }

export type TikzResult = { readonly svg: string } | { readonly problem: TikzProblem }

const answerMs = 10_000
/** The first answer takes longer, since the engine has to load its packages. */
const firstAnswerMs = 60_000
/** The engine uses some 200 MB, so it ends when nobody needs it. */
const idleMs = 60_000

let worker: Worker | null = null
let isReady = false
let idleTimer: ReturnType<typeof setTimeout> | undefined
let current: { readonly id: number; readonly finish: (result: TikzResult) => void } | null = null
let jobs = 0

const stopWorker = (): void => {
  worker?.terminate()
  worker = null
  isReady = false
}

const failTikzWorker = (reason: unknown): void => {
  console.warn("The TeX engine stopped", reason)
  stopWorker()
  current?.finish({ problem: { kind: "load" } })
}

const resultOf = (answer: TexAnswer): TikzResult => {
  if ("log" in answer) return { problem: tikzProblemFromLog(answer.log) }
  const svg = sanitizeTikzSvg(answer.svg)
  return svg ? { svg } : { problem: { kind: "tex", message: "" } }
}

const startTikzWorker = (): Worker => {
  const started = new Worker(new URL("./tikzWorker.ts", import.meta.url), {
    type: "module",
    name: "tikz",
  })
  const failIfCurrent = (reason: unknown) => {
    if (worker === started) failTikzWorker(reason)
  }
  started.onerror = failIfCurrent
  started.onmessage = ({ data }: MessageEvent<WorkerMessage>) => {
    if (worker !== started) return
    if ("id" in data) {
      if (data.id === current?.id) current.finish(resultOf(data))
    } else if (data.type === "ready") isReady = true
    else failTikzWorker(data.message)
  }
  const sendAssets = async () => {
    try {
      const [memory, code, packages] = await Promise.all([core, wasm, files].map(fetchBytes))
      const assets = { core: memory!, wasm: code!, files: packages! }
      if (worker === started) started.postMessage(assets, Object.values(assets))
    } catch (error) {
      failIfCurrent(error)
    }
  }
  void sendAssets()
  return started
}

const runTikzJob = (input: string): Promise<TikzResult> =>
  new Promise(resolve => {
    clearTimeout(idleTimer)
    worker ??= startTikzWorker()
    const id = ++jobs
    const finish = (result: TikzResult) => {
      if (current?.id !== id) return
      current = null
      clearTimeout(timeout)
      idleTimer = setTimeout(stopWorker, idleMs)
      resolve(result)
    }
    const giveUp = () => {
      stopWorker()
      finish({ problem: { kind: "timeout" } })
    }
    const timeout = setTimeout(giveUp, isReady ? answerMs : firstAnswerMs)
    current = { id, finish }
    worker.postMessage({ id, input } satisfies TexJob)
  })

const mostKept = 200
const results = new Map<string, Promise<TikzResult>>()
const inTurn = createQueue()

/** Draws one text after another. A text that shows in several places is drawn only once. */
export const renderTikz = (text: string): Promise<TikzResult> => {
  const known = results.get(text)
  if (known) return known
  const result = inTurn(() => runTikzJob(tikzDocument(text)))
  results.set(text, result)
  if (results.size > mostKept) results.delete(results.keys().next().value!)
  void result.then(done => {
    // A timeout or a failed download may not happen again, so it isn't remembered.
    const isPassing = "problem" in done && /^(?:timeout|load)$/.test(done.problem.kind)
    if (isPassing && results.get(text) === result) results.delete(text)
  })
  return result
}
