import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { paneNoteLayout } from "#data/objects/noteLayouts.ts"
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

/** A key press in a block, with all that the rules need to know. */
export interface KeyPress {
  readonly key: string
  readonly event: KeyboardEvent
  /** The Command key on Macs, Ctrl on other computers. */
  readonly mod: boolean
  readonly alt: boolean
  readonly shift: boolean

  readonly view: EditorView
  /** The editor's state with the browser's present selection, which the editor may not have read yet. */
  readonly state: EditorState
  /** Whether nothing is selected. */
  readonly isCaret: boolean
  /** Whether the caret is at the start or at the end of the text. */
  readonly atStart: boolean
  readonly atEnd: boolean

  readonly id: string
  readonly pane: ResolvedPane
  readonly kind: Block["kind"]
  readonly cell: EditingState["cell"]
}

/** A rule for keys. It applies if all given conditions do. */
export interface KeyRule {
  readonly key?: string | readonly string[]
  readonly shortcut?: CommandId
  /** The modifier keys that may be held. Without it, any may be. */
  readonly held?: "none" | "shift"
  /** Where the caret has to be. */
  readonly at?: "start" | "end"
  /** Handles the key. Returns false if the rule doesn't apply. Null leaves the key to the browser. */
  readonly do: ((press: KeyPress) => unknown) | null
}

const isMeant = ({ key, shortcut, held, at }: KeyRule, press: KeyPress): boolean => {
  if (key !== undefined && ![key].flat().includes(press.key)) return false
  if (held && (press.mod || press.alt || (held === "none" && press.shift))) return false
  if (at && !(at === "start" ? press.atStart : press.atEnd)) return false
  return !shortcut || matchesShortcut(shortcut, press.event)
}

/** Runs the first rule that applies. False if there is none. */
export const runKeyRules = (rules: readonly KeyRule[], press: KeyPress): boolean => {
  const taken = rules.find(rule => isMeant(rule, press) && rule.do?.(press) !== false)
  return Boolean(taken?.do)
}

/** The keys that Ctrl makes of letters on Macs. */
const macKeys: Readonly<Record<string, string>> = {
  KeyH: "Backspace",
  KeyD: "Delete",
  KeyP: "ArrowUp",
  KeyN: "ArrowDown",
  KeyB: "ArrowLeft",
  KeyF: "ArrowRight",
}

/** Swaps the left and the right arrow in text that runs from right to left. */
const readingKey = (key: string, text: string): string => {
  const isSideways = key === "ArrowLeft" || key === "ArrowRight"
  if (!isSideways || !isRightToLeft(text)) return key
  return key === "ArrowLeft" ? "ArrowRight" : "ArrowLeft"
}

const readKey = (event: KeyboardEvent, text: string): Pick<KeyPress, "key" | "mod" | "alt"> => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const macKey = isMacPlatform() && ctrl && !alt && !meta && macKeys[name]
  if (macKey) return { key: macKey, mod: false, alt }
  // WebKit on Linux doesn't name the key for Tab with Shift.
  const key = event.key === "Unidentified" ? event.code : readingKey(event.key, text)
  return { key, mod: ctrl || meta, alt }
}

/** Null if the edited pane doesn't exist any more. */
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

/** Whether the note is an outline, where every line looks like a list item. */
export const isOutline = ({ pane }: KeyPress): boolean => paneNoteLayout(pane.pane) === "outline"

const headingShortcuts = [
  ["heading0", null],
  ["heading2", "h2"],
  ["heading3", "h3"],
  ["heading4", "h4"],
] as const

/** The kind that a heading shortcut sets, with null for plain text. Undefined for other keys. */
export const headingShortcutKind = (event: KeyboardEvent): BlockKind | null | undefined =>
  headingShortcuts.find(([id]) => matchesShortcut(id, event))?.[1]

export const selectBlock = ({ id }: KeyPress): void => setSelection({ anchor: id, head: id })

export const doNothing = (): void => {}

/** Runs the handler of a key. False if the next plugin has to handle the key. */
export const handleKey = (event: KeyboardEvent, run: () => unknown): boolean => {
  try {
    if (run() === false) return false
    // Moves the editor at once, since the next key can follow immediately.
    flushSync(doNothing)
  } catch (error) {
    console.error(error)
    reporter.reportError(error, { stage: "keydown", key: event.key })
  }
  return true
}

/** A plugin for the keys of a menu or a tool. Plugins get keys before the block does. */
export const keyPlugin = (run: (view: EditorView, event: KeyboardEvent) => unknown): Plugin =>
  new Plugin({
    props: {
      handleKeyDown: (view, event) =>
        !isComposingKey(event) && !view.composing && handleKey(event, () => run(view, event)),
    },
  })
