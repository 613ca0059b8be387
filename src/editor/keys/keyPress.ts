import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import type { Block } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import {
  currentPane,
  type EditingState,
  type ResolvedPane,
  resolvePane,
} from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isMacPlatform } from "#shared/lib/platform.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isRightToLeft } from "#shared/lib/textDirection.ts"
import { readDomSelection } from "../surface/caret.ts"
import { textEnd } from "../surface/editorText.ts"

/** A key that was pressed in a block, with everything that decides what it does there. */
export interface KeyPress {
  readonly key: string
  readonly event: KeyboardEvent
  /** The command or the control key, on any computer. */
  readonly mod: boolean
  readonly alt: boolean
  readonly shift: boolean

  readonly view: EditorView
  /** With the selection that the page shows, which the view may not have taken in yet. */
  readonly state: EditorState
  /** Nothing is selected. */
  readonly isCaret: boolean
  /** The caret stands before the first or behind the last character. */
  readonly atStart: boolean
  readonly atEnd: boolean

  readonly id: string
  readonly pane: ResolvedPane
  readonly kind: Block["kind"]
  readonly cell: EditingState["cell"]
}

/** A row in a table of keys. */
export interface KeyRule {
  readonly key?: string | readonly string[]
  readonly shortcut?: CommandId
  /** The modifiers that may be held; any of them when absent. */
  readonly held?: "none" | "shift"
  /** Where in the text the caret has to stand. */
  readonly at?: "start" | "end"
  /** Acts, or returns false where it doesn't apply. Null leaves the key to the editor and the browser. */
  readonly do: ((press: KeyPress) => unknown) | null
}

const isMeant = ({ key, shortcut, held, at }: KeyRule, press: KeyPress): boolean => {
  if (key !== undefined && ![key].flat().includes(press.key)) return false
  if (held && (press.mod || press.alt || (held === "none" && press.shift))) return false
  if (at && !(at === "start" ? press.atStart : press.atEnd)) return false
  return !shortcut || matchesShortcut(shortcut, press.event)
}

/** The first rule that applies has the key. False when there is none. */
export const runKeyRules = (rules: readonly KeyRule[], press: KeyPress): boolean => {
  const taken = rules.find(rule => isMeant(rule, press) && rule.do?.(press) !== false)
  return Boolean(taken?.do)
}

/** With Ctrl, in every text on a Mac. */
const macKeys: Readonly<Record<string, string>> = {
  KeyH: "Backspace",
  KeyD: "Delete",
  KeyP: "ArrowUp",
  KeyN: "ArrowDown",
  KeyB: "ArrowLeft",
  KeyF: "ArrowRight",
}

/** Where a text runs from right to left, the left arrow leads to its end. */
const readingKey = (key: string, text: string): string => {
  const isSideways = key === "ArrowLeft" || key === "ArrowRight"
  if (!isSideways || !isRightToLeft(text)) return key
  return key === "ArrowLeft" ? "ArrowRight" : "ArrowLeft"
}

const readKey = (event: KeyboardEvent, text: string): Pick<KeyPress, "key" | "mod" | "alt"> => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const macKey = isMacPlatform() && ctrl && !alt && !meta && macKeys[name]
  if (macKey) return { key: macKey, mod: false, alt }
  // WebKit on Linux has no name for Tab with Shift.
  const key = event.key === "Unidentified" ? event.code : readingKey(event.key, text)
  return { key, mod: ctrl || meta, alt }
}

/** Null when the pane that is being edited is gone. */
export const readKeyPress = (
  id: string,
  view: EditorView,
  event: KeyboardEvent,
): KeyPress | null => {
  const outline = outlineStore.getState()
  const pane = resolvePane(outline, currentPane(outline))
  if (!pane) return null
  const { editing } = outline
  const state = event.isTrusted ? readDomSelection(view) : view.state
  const { empty: isCaret, from } = state.selection
  return {
    ...readKey(event, state.doc.textContent),
    event,
    shift: event.shiftKey || false,
    view,
    state,
    isCaret,
    atStart: isCaret && from === 1,
    atEnd: isCaret && from === textEnd(state.doc),
    id,
    pane,
    kind: pane.tree.blocks.get(id)?.kind,
    cell: editing?.id === id ? editing.cell : undefined,
  }
}

const headingShortcuts = [
  ["heading0", null],
  ["heading2", "h2"],
  ["heading3", "h3"],
  ["heading4", "h4"],
] as const

/** Null is plain text; undefined means that the key is no such shortcut. */
export const headingShortcutKind = (event: KeyboardEvent): BlockKind | null | undefined =>
  headingShortcuts.find(([id]) => matchesShortcut(id, event))?.[1]

export const selectBlock = ({ id }: KeyPress): void => setSelection({ anchor: id, head: id })

export const nothing = (): void => {}

/** Runs what a key may do. True when the key is done with; false leaves it to the next plugin. */
export const handleKey = (event: KeyboardEvent, run: () => unknown): boolean => {
  try {
    if (run() === false) return false
    // The next key must find the editor in the block where this one has put it.
    flushSync(nothing)
  } catch (error) {
    console.error(error)
    reporter.reportError(error, { stage: "keydown", key: event.key })
  }
  return true
}

/** The keys of a menu or a tool, which has them before the block as long as it is open. */
export const keyPlugin = (run: (view: EditorView, event: KeyboardEvent) => unknown): Plugin =>
  new Plugin({
    props: {
      handleKeyDown: (view, event) =>
        !isComposingKey(event) && !view.composing && handleKey(event, () => run(view, event)),
    },
  })
