/**
 * The toolbar for selected text and the buttons above the keyboard, which the native shells for
 * phones draw themselves.
 */
import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import {
  highlightPalette,
  isPaletteHighlight,
  isTextColor,
  type TextColor,
  textColorHex,
  textColorNames,
} from "#editor/content/colors.ts"
import { undoRedo } from "#editor/keys/undoRedoKey.ts"
import { blockStyleLabel, blockStyles } from "#editor/menus/blockStyles.ts"
import { readDomSelection } from "#editor/surface/caret.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { flushPendingInput } from "#editor/surface/viewInternals.ts"
import { formatActions, type ToggledMark } from "#editor/toolbar/formatActions.ts"
import {
  activeToolbarItems,
  canChangeKind,
  type FormatToolbarState,
  formatToolbarStore,
} from "#editor/toolbar/formatToolbarStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { type EditingState, findBlock } from "#model/store/outlineState.ts"
import { dispatch, dispatchAndFocus, outlineStore } from "#model/store/outlineStore.ts"
import type { NativeMenuItem, NativeToolbarState } from "#shared/lib/shellMessages.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

interface EditedBlock {
  readonly view: EditorView
  readonly id: string
  /** The caret's position in the text. */
  readonly caret: number
  readonly cell: EditingState["cell"]
}

/**
 * The block with the caret, ready for an edit by a press on a native bar. The page gets no key
 * event for that, and the keyboard may still be composing a word. Null if no block has the caret.
 */
const editedBlock = (): EditedBlock | null => {
  const { editing } = outlineStore.getState()
  if (!activeEditor || editing?.id !== activeEditor.id) return null
  const { id, view } = activeEditor
  if (view.composing) {
    // Losing the focus finishes the word. Otherwise the keyboard would write it over the edit.
    view.dom.blur()
    view.focus()
  }
  flushPendingInput(view)
  return { view, id, caret: readDomSelection(view).selection.from - 1, cell: editing.cell }
}

// The state of the toolbar

/** Code isn't offered, since it can't be applied to a part of a text. */
const styles = blockStyles.filter(({ kind }) => kind !== "code")

const colorItems = (active: TextColor | null): NativeMenuItem[] => [
  {
    title: translate("formatToolbar.textColor"),
    inline: true,
    children: textColorNames.map(color => ({
      title: translate(`formatToolbar.colors.${color}`),
      action: `color:${color}`,
      symbol: "a.circle.fill",
      tint: textColorHex[color],
      checked: color === active,
    })),
  },
  {
    title: translate("formatToolbar.highlightLabel"),
    inline: true,
    children: highlightPalette.map(({ name, value }) => ({
      title: translate(name),
      action: `highlight:${value}`,
      symbol: "circle.fill",
      tint: value,
    })),
  },
  { title: translate("formatToolbar.clear"), action: "clearColor", symbol: "xmark" },
]

const formatToolbarState = (toolbar: FormatToolbarState): NativeToolbarState => ({
  // The list of notes to link is drawn by the page.
  open: toolbar.open && toolbar.mode !== "mention",
  active: activeToolbarItems(toolbar),
  link: toolbar.active.link,
  canKind: canChangeKind(toolbar),
  colorItems: colorItems(toolbar.active.textColor),
  kindItems: styles.map(style => ({
    title: blockStyleLabel(style),
    action: `kind:${style.kind ?? ""}`,
    checked: style.kind === toolbar.kind,
  })),
})

/** Calls `tell` only when something has changed. */
export const watchFormatToolbar = (tell: (state: NativeToolbarState) => void): void => {
  let told = ""
  formatToolbarStore.subscribe(toolbar => {
    const state = formatToolbarState(toolbar)
    const text = JSON.stringify(state)
    if (text === told) return
    told = text
    tell(state)
  })
}

// Actions of the toolbar

type Action = (argument: string, value: string) => void

const toggle =
  (mark: ToggledMark): Action =>
  () =>
    formatActions.toggleMark(mark)

const shift =
  (direction: "indent" | "outdent"): Action =>
  () =>
    formatActions.shiftBlock(direction)

/**
 * Some actions have an argument after a colon. Only values that the toolbar offers have an effect.
 */
const actions = new Map<string, Action>([
  ["bold", toggle("bold")],
  ["italic", toggle("italic")],
  ["strike", toggle("strike")],
  ["underline", toggle("underline")],
  ["code", toggle("code")],
  ["indent", shift("indent")],
  ["outdent", shift("outdent")],
  [
    "link",
    (_, address) => {
      const problem = formatActions.setLink(address)
      if (problem) showErrorToast(translate(problem))
    },
  ],
  ["color", color => isTextColor(color) && formatActions.setTextColor(color)],
  ["highlight", color => isPaletteHighlight(color) && formatActions.setHighlight(color)],
  ["clearColor", formatActions.clearColors],
  [
    "kind",
    kind => {
      const style = styles.find(each => (each.kind ?? "") === kind)
      if (style) formatActions.setKind(style.kind)
    },
  ],
  ["mention", formatActions.openSuperLink],
])

/** `value` is an address for the action that sets a link. */
export const runFormatAction = (action: string, value = ""): void => {
  const [name = "", ...argument] = action.split(":")
  const run = actions.get(name)
  const edited = run && editedBlock()
  if (!edited) return
  if (!formatToolbarStore.getState().open) {
    // Without selected text the action applies to the text that is typed next.
    const { from, to } = edited.view.state.selection
    formatToolbarStore.setState({ from, to, blockId: edited.id })
  }
  run(argument.join(":"), value)
}

// The bar above the keyboard

const moveBlock = (type: "indent" | "outdent" | "moveUp" | "moveDown") => () => {
  const edited = editedBlock()
  if (!edited) return
  const { id, caret, cell } = edited
  dispatchAndFocus({ type, ids: [id] }, { id, caret, ...(cell && { cell }) })
}

const switchTodo = () => {
  const edited = editedBlock()
  if (!edited) return
  const { id } = edited
  const kind = findBlock(outlineStore.getState().trees, id)?.block.kind
  dispatch({ type: "setKind", ids: [id], kind: kind === "todo" || kind === "done" ? null : "todo" })
}

/**
 * Types characters that open a list, such as a slash. They go behind the selected text, which
 * stays.
 */
const typeText = (text: string) => () => {
  const view = editedBlock()?.view
  if (!view) return
  const { doc, selection, tr } = view.state
  const caret = TextSelection.create(doc, selection.to)
  view.focus()
  view.dispatch(tr.setSelection(caret).insertText(text).scrollIntoView())
}

const step = (run: () => void) => () => {
  editedBlock()
  run()
}

const keyActions = new Map(
  Object.entries({
    indent: moveBlock("indent"),
    outdent: moveBlock("outdent"),
    moveUp: moveBlock("moveUp"),
    moveDown: moveBlock("moveDown"),
    todo: switchTodo,
    link: typeText("[["),
    slash: typeText("/"),
    undo: step(undoRedo.undo),
    redo: step(undoRedo.redo),
    hide: () => activeEditor?.view.dom.blur(),
  }),
)

/** Drawn at once, so that the next key finds the editor in the right block. */
export const runKeyboardAction = (action: string): void => {
  const run = keyActions.get(action)
  if (run) flushSync(run)
}
