/**
 * What every key does in the block that is being edited. The first rule that matches decides and
 * takes the key, even if the outline then refuses the edit.
 */
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { paneNoteLayout } from "#data/objects/noteLayouts.ts"
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { isInScope, nextVisibleBlock, previousVisibleBlock } from "#model/blocks/treeReading.ts"
import { subtreeSelection } from "#model/blocks/treeSelection.ts"
import { crossPartNeighbour, skipDividers } from "#model/store/crossPartCaret.ts"
import type { CaretPlace } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  outlineStore,
  setEditing,
  setSelection,
} from "#model/store/outlineStore.ts"
import { type OutlineCommand, runOutlineCommand } from "#outline/state/outlineCommandsPort.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isCaretOnEdgeLine } from "../surface/caret.ts"
import { flushPendingInput } from "../surface/viewInternals.ts"
import { codeKeyRules } from "./codeKeys.ts"
import { contentBetween, isInInlineCode, textBefore, textEnd } from "./editorText.ts"
import { followLinkAtCaret } from "./followLink.ts"
import { showInlineCodeHint, toggleInlineCode } from "./inlineCode.ts"
import { keyHooks } from "./keyHooks.ts"
import {
  commandOf,
  headingShortcutKind,
  isModHeld,
  isShortcut,
  type KeyPress,
  type KeyRule,
  readKeyPress,
  rulesWhen,
  selectBlock,
} from "./keyPress.ts"
import { tableCellRules } from "./tableCellKeys.ts"
import { undoRedoKey } from "./undoRedoKey.ts"

// Conditions

const isCode = ({ kind }: KeyPress): boolean => kind === "code"
const isCaptioned = ({ kind }: KeyPress): boolean => hasCaption(kind)
const isOutline = ({ pane }: KeyPress): boolean => paneNoteLayout(pane.pane) === "outline"

const isKey =
  (...keys: readonly string[]) =>
  ({ key }: KeyPress): boolean =>
    keys.includes(key)

const isEnter = isKey("Enter")
const isBackspace = isKey("Backspace")
const isVertical = isKey("ArrowUp", "ArrowDown")
const goesUp = isKey("ArrowUp", "ArrowLeft")

const isTextSelected = ({ state }: KeyPress): boolean =>
  state.selection.from <= 1 && state.selection.to >= textEnd(state.doc)

/** The page's selection reaches beyond the block. */
const selectsOutside = ({ view }: KeyPress): boolean => {
  const selection = view.dom.ownerDocument.getSelection()
  if (!selection || selection.isCollapsed) return false
  return !view.dom.contains(selection.anchorNode) || !view.dom.contains(selection.focusNode)
}

const isOnEdgeLine = (press: KeyPress): boolean =>
  isVertical(press) && isCaretOnEdgeLine(press.view, press.state, goesUp(press))

// Markdown at the start of a block

const prefixKinds: readonly (readonly [prefix: RegExp, kind: string])[] = [
  [/^##?$/, "h2"],
  [/^###$/, "h3"],
  [/^####$/, "h4"],
  [/^[>》]$/, "quote"],
  [/^[-*]$/, "bullet"],
  [/^(?:\[ ?\]|【 ?】)$/, "todo"],
  [/^(?:\[[xX]\]|【x】)$/, "done"],
  [/^(?:\(\)|（）)$/, "task"],
  [/^\d+\.$/, "numbered"],
]

/** What a space behind the text makes of the block. */
export const markdownPrefixKind = (text: string): string | null =>
  prefixKinds.find(([prefix]) => prefix.test(text))?.[1] ?? null

const prefixKind = ({ state }: KeyPress): string | null => markdownPrefixKind(textBefore(state))

/** The name behind a code fence, which may be empty; null for other texts. */
const fencedLanguage = ({ state }: KeyPress): string | null =>
  /^(?:```|···)\s*([^`]*)$/.exec(textBefore(state))?.[1] ?? null

// Other blocks

/** Where the caret goes when it leaves the block: the next line, else that of the next part. */
const neighbour = (press: KeyPress): { readonly id: string; readonly pane?: string } | null => {
  const { tree, scope, pane } = press.pane
  const up = goesUp(press)
  const next = up ? previousVisibleBlock(tree, press.id) : nextVisibleBlock(tree, press.id)
  const id = skipDividers(tree, next, up)
  if (id && isInScope(tree, scope, id)) return { id }
  return crossPartNeighbour(outlineStore.getState(), pane, up)
}

const hasNeighbour = (press: KeyPress): boolean => neighbour(press) !== null

const enterNeighbour = (press: KeyPress, caret: CaretPlace): void =>
  setEditing({ ...neighbour(press)!, caret })

// Effects

/** The caret as it is, for edits that name no other place for it. */
const caretOf = ({ id, state, cell }: KeyPress) => ({
  id,
  caret: state.selection.from - 1,
  ...(cell && { cell }),
})

const openAtSign = (press: KeyPress): void => {
  const { id, view, state, isCaret } = press
  keyHooks.closeMenus()
  if (isCaret) view.dispatch(state.tr.insertText("@").scrollIntoView())
  keyHooks.openSuperLink?.(view, isCaret ? view.state : state, id, isCaret)
}

const splitBlock = (press: KeyPress): void => {
  const { id, state } = press
  const { from, to } = state.selection
  dispatchAndFocus({
    type: "split",
    id,
    before: contentBetween(state, 1, from),
    after: contentBetween(state, to, textEnd(state.doc)),
    bulletAsPlain: isOutline(press),
  })
}

const mergeNext = ({ id, pane: { tree, scope } }: KeyPress): void => {
  const next = nextVisibleBlock(tree, id)
  if (next && isInScope(tree, scope, next))
    dispatchAndFocus({ type: "mergeIntoPrevious", id: next })
}

const leaveInlineCode = ({ view, state }: KeyPress): void =>
  view.dispatch(state.tr.removeStoredMark(state.schema.marks.code!))

// The rules

/** Wherever the caret is. */
const sharedRules: readonly KeyRule[] = [
  {
    when: ({ event }) => undoRedoKey(event) !== null,
    do: ({ event }) => undoRedoKey(event)!(),
  },
  {
    // The first press selects the text, the second one the blocks.
    when: press => isShortcut(press, "all") && !press.cell && isTextSelected(press),
    do: ({ id, pane }) => setSelection(subtreeSelection(pane.tree, id)),
  },
  {
    when: press => commandOf(press) === "followLink",
    do: ({ view, state }) => followLinkAtCaret(view, state, false),
  },
  {
    when: press => commandOf(press) === "followLinkRight",
    do: ({ view, state }) => followLinkAtCaret(view, state, true),
  },
  {
    when: press => commandOf(press) !== null,
    do: press =>
      runOutlineCommand(commandOf(press) as OutlineCommand, press.pane.pane, caretOf(press)),
  },
  {
    when: press => press.key === "`" && !press.mod && !isCode(press) && selectsOutside(press),
    do: showInlineCodeHint,
  },
  {
    when: press => press.key === "`" && !press.mod && !isCode(press) && !press.isCaret,
    do: ({ view, state, event }) => {
      if (!event.repeat) toggleInlineCode(view, state)
    },
  },
  {
    when: press =>
      press.key === "@" &&
      !press.mod &&
      keyHooks.openSuperLink !== null &&
      !isCode(press) &&
      !isInInlineCode(press.state),
    do: openAtSign,
  },
]

const captionRules: readonly KeyRule[] = [
  { when: press => isBackspace(press) && press.atStart, do: selectBlock },
  {
    when: press => isEnter(press) && !press.shift && !press.alt,
    do: ({ id }) => dispatchAndFocus({ type: "leaveMedia", id }),
  },
]

const kindRules: readonly KeyRule[] = [
  {
    when: press => headingShortcutKind(press) !== undefined,
    do: press =>
      dispatch({ type: "setKind", ids: [press.id], kind: headingShortcutKind(press) ?? null }),
  },
  {
    when: press => isShortcut(press, "todo") && isCode(press),
    do: ({ id }) => dispatchAndFocus({ type: "exitCode", id }),
  },
  {
    when: press => isShortcut(press, "todo"),
    do: ({ id }) => dispatch({ type: "toggleTodo", ids: [id] }),
  },
]

const linkRules: readonly KeyRule[] = [
  {
    when: press => isShortcut(press, "link") && !press.isCaret,
    do: () => keyHooks.editSelectionLink(),
  },
  {
    when: press =>
      isShortcut(press, "link") &&
      !isCode(press) &&
      keyHooks.linkEditorAtCaret(press.view, press.state) !== null,
    do: ({ view, state }) => keyHooks.linkEditorAtCaret(view, state)!(),
  },
]

const markdownRules: readonly KeyRule[] = [
  {
    when: press => press.key === " " && press.plain && press.isCaret && prefixKind(press) !== null,
    do: press => {
      const { id, state } = press
      const content = contentBetween(state, state.selection.from, textEnd(state.doc))
      dispatchAndFocus({ type: "applyMarkdownKind", id, kind: prefixKind(press)!, content })
    },
  },
  {
    when: press =>
      press.key === "-" && press.plain && press.atEnd && textBefore(press.state) === "--",
    do: ({ id }) => dispatchAndFocus({ type: "makeDivider", id }),
  },
]

const outlineRules: readonly KeyRule[] = [
  // A line break within the block is the editor's own matter.
  { when: press => isEnter(press) && !press.plain, do: null },
  {
    when: press => isEnter(press) && press.atEnd && fencedLanguage(press) !== null,
    do: press => {
      const props = { lang: resolveCodeLanguage(fencedLanguage(press)) }
      const { id } = press
      dispatchAndFocus({ type: "applyMarkdownKind", id, kind: "code", content: [], props })
    },
  },
  { when: isEnter, do: splitBlock },

  {
    when: press =>
      isBackspace(press) &&
      press.atStart &&
      !press.mod &&
      !press.alt &&
      press.kind !== undefined &&
      !(press.kind === "bullet" && isOutline(press)),
    do: ({ id }) => dispatch({ type: "setKind", ids: [id], kind: null }),
  },
  {
    when: press => isBackspace(press) && press.atStart && !press.mod && !press.alt,
    do: ({ id }) => dispatchAndFocus({ type: "mergeIntoPrevious", id }),
  },
  {
    when: press => press.key === "Delete" && press.atEnd && !press.mod && !press.alt,
    do: mergeNext,
  },

  {
    when: press => press.key === "Tab" && !press.mod && !press.alt,
    do: press =>
      dispatchAndFocus(
        { type: press.shift ? "outdent" : "indent", ids: [press.id] },
        caretOf(press),
      ),
  },
]

const caretRules: readonly KeyRule[] = [
  {
    when: press => press.shift && !press.mod && !press.alt && isOnEdgeLine(press),
    do: selectBlock,
  },
  {
    when: press => press.plain && isOnEdgeLine(press) && hasNeighbour(press),
    do: press => {
      const x = press.view.coordsAtPos(press.state.selection.head).left
      enterNeighbour(press, { x, line: goesUp(press) ? "last" : "first" })
    },
  },
  {
    when: press => press.key === "ArrowLeft" && press.plain && press.atStart && hasNeighbour(press),
    do: press => enterNeighbour(press, "end"),
  },
  {
    when: press =>
      press.key === "ArrowRight" &&
      press.plain &&
      press.atEnd &&
      !isCode(press) &&
      isInInlineCode(press.state),
    do: leaveInlineCode,
  },
  {
    when: press => press.key === "ArrowRight" && press.plain && press.atEnd && hasNeighbour(press),
    do: press => enterNeighbour(press, "start"),
  },
  { when: isKey("Escape"), do: selectBlock },
]

const blockRules: readonly KeyRule[] = [
  ...sharedRules,
  ...rulesWhen(press => press.kind === "table" && press.cell !== undefined, tableCellRules),
  ...rulesWhen(isCaptioned, captionRules),
  ...kindRules,
  ...rulesWhen(isCode, codeKeyRules),
  ...linkRules,
  // The outline refuses to turn a caption into a list or a line: there these are characters.
  ...rulesWhen(press => !isCode(press) && !isCaptioned(press), markdownRules),
  ...outlineRules,
  ...caretRules,
]

/** Null leaves the key to the editor and the browser. */
export const blockKeyAction = (
  id: string,
  view: EditorView,
  event: KeyboardEvent,
): (() => void) | null => {
  if (isComposingKey(event) || view.composing) return null
  // Characters typed right before a shortcut belong to the text that it acts on.
  if (isModHeld(event)) flushPendingInput(view)
  const press = readKeyPress(id, view, event)
  if (!press) return null
  for (const menuKey of keyHooks.menuKeys) {
    const action = menuKey(view, event)
    if (action) return action
  }
  const effect = blockRules.find(rule => rule.when(press))?.do
  return effect ? () => effect(press) : null
}

/** True when the key is done with. */
export const handleEditorKeyDown = (
  id: string,
  view: EditorView,
  event: KeyboardEvent,
): boolean => {
  const action = blockKeyAction(id, view, event)
  if (!action) return false
  try {
    // The next key must find the editor in the block where this one has put it.
    flushSync(action)
  } catch (error) {
    console.error(error)
    reporter.reportError(error, { stage: "keydown", key: event.key })
  }
  return true
}
