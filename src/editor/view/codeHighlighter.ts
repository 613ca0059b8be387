/** Colours code. The grammars are large, so they are loaded with the first code on the screen. */
import type { RootContent } from "hast"
import { useSyncExternalStore } from "react"
import { codeLanguageInfo } from "#model/blocks/codeLanguages.ts"
import { createListeners } from "#shared/lib/listeners.ts"

type Highlighter = typeof import("./codeGrammars.ts").highlighter

interface CodeToken {
  readonly text: string
  readonly className?: string
}

let highlighter: Highlighter | null = null
let loading: Promise<Highlighter | null> | null = null
const listeners = createListeners()

/** Loads the grammars. If that fails, code has no colours until the page is loaded again. */
export const loadHighlighter = (): Promise<Highlighter | null> => {
  loading ??= import("./codeGrammars.ts").then(
    module => {
      highlighter = module.highlighter
      listeners.tell()
      return highlighter
    },
    error => {
      console.error("The colours of code didn't load", error)
      return null
    },
  )
  return loading
}

export const onHighlighterLoaded = listeners.add

export const useHighlighterReady = (): boolean => {
  const isReady = () => highlighter !== null
  return useSyncExternalStore(onHighlighterLoaded, isReady, isReady)
}

const addTokens = (tokens: CodeToken[], nodes: readonly RootContent[], around?: string): void => {
  for (const node of nodes) {
    if (node.type === "text") {
      tokens.push(around ? { text: node.value, className: around } : { text: node.value })
    } else if (node.type === "element") {
      const own = node.properties.className
      addTokens(tokens, node.children, Array.isArray(own) && own.length ? own.join(" ") : around)
    }
  }
}

/** Longer code has no colours: each coloured word is an element, and so many would slow down the page. */
const colouredAtAll = 20_000

/** The text in coloured pieces. Null if it has no colours or the grammars aren't loaded yet. */
export const highlightTokens = (
  text: string,
  language: string | null | undefined,
): CodeToken[] | null => {
  const { grammar } = codeLanguageInfo(language)
  if (!grammar || !text || text.length > colouredAtAll) return null
  if (!highlighter) {
    void loadHighlighter()
    return null
  }
  const tokens: CodeToken[] = []
  addTokens(tokens, highlighter.highlight(grammar, text).children)
  return tokens
}

/** Splits the pieces into lines. Without pieces, each line is plain text. */
export const splitCodeLines = (
  text: string,
  tokens: readonly CodeToken[] | null,
): CodeToken[][] => {
  const lines: CodeToken[][] = [[]]
  for (const token of tokens ?? [{ text }]) {
    token.text.split("\n").forEach((piece, index) => {
      if (index) lines.push([])
      if (piece) lines.at(-1)!.push({ ...token, text: piece })
    })
  }
  return lines
}
