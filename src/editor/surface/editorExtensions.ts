import { deleteSelection } from "prosemirror-commands"
import { DOMSerializer, type Fragment } from "prosemirror-model"
import { type Command, Plugin, TextSelection } from "prosemirror-state"
import type { NodeViewConstructor } from "prosemirror-view"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { needsPlainDrawing, plainDrawingClass } from "#exchange/markdown/drawingLimits.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { currentHighlightColor } from "../content/colors.ts"
import { editorSchema } from "../content/schema.ts"
import { columnOf, isCaretOnEdgeLine, keepColumn, readDomSelection } from "./caret.ts"
import { inlineAtomView } from "./chipViews.ts"
import { codeColouring } from "./codeColouring.ts"
import { composedWords } from "./composition.ts"
import { deadBackquote } from "./deadBackquote.ts"
import { textEnd, textStart } from "./editorText.ts"
import { breakLine, inputRules } from "./inputRules.ts"
import { plainChips, toggleMark } from "./markCommands.ts"
import { flushPendingInput } from "./viewInternals.ts"

const endLine: Command = ({ tr }, _dispatch, view) => {
  breakLine(view!, tr)
  return true
}

/** ProseMirror's own command selects the whole document. Deleting that removes the kind of the block. */
const selectText: Command = ({ doc, tr }, dispatch) => {
  dispatch?.(tr.setSelection(TextSelection.create(doc, textStart, textEnd(doc))))
  return true
}

/**
 * Moves by the browser's lines. ProseMirror would first step over neighbouring line breaks, and the
 * browser would then skip a line.
 */
const moveByLine =
  ({ key, shiftKey }: KeyboardEvent): Command =>
  (_state, _dispatch, view) => {
    const direction = key === "ArrowDown" ? "forward" : "backward"
    const before = readDomSelection(view!)
    const x = columnOf(view!, before)
    // At the edge of the text, the browser leads to its very start or end.
    const staysInText = !isCaretOnEdgeLine(view!, before, key === "ArrowUp")
    getSelection()?.modify(shiftKey ? "extend" : "move", direction, "line")
    flushPendingInput(view!)
    view!.dispatch(view!.state.tr.scrollIntoView())
    if (staysInText && !shiftKey) keepColumn(view!, x)
    return true
  }

/** Handles the key in any case: code has no marks, and the browser must not add its own. */
const markKey =
  (toggle: () => Command): Command =>
  (state, dispatch, view) => {
    toggle()(state, dispatch, view)
    return true
  }

const shortcuts = [
  ["bold", markKey(() => toggleMark("bold"))],
  ["italic", markKey(() => toggleMark("italic"))],
  ["strike", markKey(() => toggleMark("strike"))],
  ["underline", markKey(() => toggleMark("underline"))],
  ["code", markKey(() => toggleMark("code"))],
  ["highlight", markKey(() => toggleMark("highlight", { color: currentHighlightColor() }))],
  ["all", selectText],
] as const

const commandOf = (event: KeyboardEvent): Command | null => {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  if (/^Arrow(Up|Down)$/.test(key) && !altKey && !ctrlKey && !metaKey) return moveByLine(event)
  if (key === "Enter" && shiftKey) return endLine
  if (key === "Backspace" || key === "Delete") return deleteSelection
  return shortcuts.find(([id]) => matchesShortcut(id, event))?.[1] ?? null
}

const editingKeys = new Plugin({
  props: {
    handleKeyDown: (view, event) => commandOf(event)?.(view.state, view.dispatch, view) ?? false,
  },
})

const plainDrawing = new Plugin({
  props: {
    attributes: ({ doc }): Record<string, string> =>
      needsPlainDrawing(doc.textContent) ? { class: plainDrawingClass } : {},
  },
})

/** Marks text that was copied here. When it is pasted, its HTML is used and no Markdown is looked for. */
class CopiedTextSerializer extends DOMSerializer {
  override serializeFragment(
    fragment: Fragment,
    options?: { document?: Document },
    target?: HTMLElement | DocumentFragment,
  ) {
    const copied = super.serializeFragment(fragment, options, target)
    if (!target) copied.firstElementChild?.setAttribute(domAttributes.copiedText, "")
    return copied
  }
}

const { nodes, marks } = DOMSerializer.fromSchema(editorSchema)

const atomView =
  (type: "wikiLink" | "blockRef"): NodeViewConstructor =>
  node =>
    inlineAtomView(node, type)

/** The plugins and views of the editor. Undo is in the store. */
export const editorExtensions = {
  plugins: [
    deadBackquote,
    composedWords,
    inputRules,
    editingKeys,
    codeColouring,
    plainChips,
    plainDrawing,
  ],
  nodeViews: { wikiLink: atomView("wikiLink"), blockRef: atomView("blockRef") },
  clipboardSerializer: new CopiedTextSerializer(nodes, marks),
} as const
