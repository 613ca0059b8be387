import type { Node } from "prosemirror-model"
import { Plugin, PluginKey } from "prosemirror-state"
import { Decoration, DecorationSet } from "prosemirror-view"
import { highlightTokens, onHighlighterLoaded } from "../view/codeHighlighter.ts"

/** As the meta of a transaction it asks for new colours. */
const codeHighlight = new PluginKey<DecorationSet>("codeHighlight")

const colours = (doc: Node): DecorationSet => {
  const block = doc.firstChild!
  const tokens =
    block.type.name === "codeBlock"
      ? highlightTokens(block.textContent, block.attrs.language)
      : null
  if (!tokens) return DecorationSet.empty
  const decorations: Decoration[] = []
  let from = 1
  for (const { text, className } of tokens) {
    const to = from + text.length
    if (className) decorations.push(Decoration.inline(from, to, { class: className }))
    from = to
  }
  return DecorationSet.create(doc, decorations)
}

export const codeColouring = new Plugin<DecorationSet>({
  key: codeHighlight,
  state: {
    init: (_config, { doc }) => colours(doc),
    apply: (transaction, old) =>
      transaction.docChanged || transaction.getMeta(codeHighlight) ? colours(transaction.doc) : old,
  },
  props: { decorations: state => codeHighlight.getState(state) },
  view: view => ({
    destroy: onHighlighterLoaded(() => view.dispatch(view.state.tr.setMeta(codeHighlight, true))),
  }),
})
