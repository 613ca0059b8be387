import type { Node } from "prosemirror-model"
import { Plugin, PluginKey, type Transaction } from "prosemirror-state"
import { Decoration, DecorationSet } from "prosemirror-view"
import { highlightTokens, onHighlighterLoaded } from "../view/codeHighlighter.ts"

/** As the meta of a transaction, it asks for new colours. */
const codeHighlight = new PluginKey<DecorationSet>("codeHighlight")

/** In characters. Shorter code gets new colours with every key, longer code at the first pause in typing. */
const colouredAtOnce = 4000
const pauseMs = 150

const colours = (doc: Node): DecorationSet => {
  const block = doc.firstChild!
  const tokens =
    block.type.name === "codeBlock"
      ? highlightTokens(block.textContent, block.attrs.language)
      : null
  if (!tokens) return DecorationSet.empty
  const decorations: Decoration[] = []
  let from = 1
  let isAfterBreak = false
  for (const { text, className } of tokens) {
    const to = from + text.length
    // Firefox shows a caret between two elements at the end of the line before.
    const start = isAfterBreak ? from - 1 : from
    if (className) decorations.push(Decoration.inline(start, to, { class: className }))
    isAfterBreak = !className && text.endsWith("\n")
    from = to
  }
  return DecorationSet.create(doc, decorations)
}

const isDeferred = ({ content }: Node): boolean => content.size > colouredAtOnce

const nextColours = (change: Transaction, old: DecorationSet): DecorationSet => {
  const { doc } = change
  if (change.getMeta(codeHighlight)) return colours(doc)
  if (!change.docChanged) return old
  const moved = isDeferred(doc) ? old.map(change.mapping, doc) : DecorationSet.empty
  return moved === DecorationSet.empty ? colours(doc) : moved
}

export const codeColouring = new Plugin<DecorationSet>({
  key: codeHighlight,
  state: {
    init: (_config, { doc }) => colours(doc),
    apply: nextColours,
  },
  props: { decorations: state => codeHighlight.getState(state) },
  view: view => {
    const refresh = () => view.dispatch(view.state.tr.setMeta(codeHighlight, true))
    const forget = onHighlighterLoaded(refresh)
    let timer: ReturnType<typeof setTimeout> | undefined
    return {
      update: ({ state }, { doc }) => {
        if (state.doc === doc || !isDeferred(state.doc)) return
        clearTimeout(timer)
        timer = setTimeout(refresh, pauseMs)
      },
      destroy: () => {
        clearTimeout(timer)
        forget()
      },
    }
  },
})
