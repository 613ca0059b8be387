/** The keys for links, loaded together with the menus that they open. Until then "@" is a character. */

import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import {
  type KeyPress,
  type KeyRule,
  keyPlugin,
  readKeyPress,
  runKeyRules,
} from "../keys/keyPress.ts"
import { closeSuggestions } from "../menus/suggestState.ts"
import { afterComposition } from "../surface/composition.ts"
import { textBefore } from "../surface/editorText.ts"
import { isInCode } from "../surface/markCommands.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { setToolbarMode } from "../toolbar/formatToolbarStore.ts"
import { openSuperLink } from "../toolbar/superLink.ts"
import { editLinkAtCaret } from "./LinkHoverCard.tsx"
import { linkCardAtCaret, wikiEditAtCaret } from "./linkSpots.ts"
import { editWikiLinkAtCaret } from "./WikiEditCard.tsx"

/** Whether a single backquote is open, behind which inline code is being typed. */
const isBehindBackquote = (state: EditorState): boolean =>
  textBefore(state).split("`").length % 2 === 0

/** Opens the list of notes for the selected text, or for an "@" that is typed. */
const openAtSign = ({ id, view, state, isCaret, mod }: KeyPress): boolean => {
  if (mod || isInCode(state) || (isCaret && isBehindBackquote(state))) return false
  closeSuggestions()
  if (isCaret) view.dispatch(state.tr.insertText("@").scrollIntoView())
  openSuperLink(view, isCaret ? view.state : state, id, isCaret)
  return true
}

/** Opens the address for the selected text, or the form for the link at the caret. */
const openLink = ({ view, state, cell, isCaret }: KeyPress): boolean => {
  if (cell) return false
  const link = isCaret ? linkCardAtCaret(view, state) : null
  const wikiLink = isCaret && !link ? wikiEditAtCaret(view, state) : null
  if (!isCaret) setToolbarMode("link")
  else if (link) editLinkAtCaret(link)
  else if (wikiLink) editWikiLinkAtCaret(wikiLink)
  else return false
  return true
}

const rules: readonly KeyRule[] = [
  { key: "@", do: openAtSign },
  { shortcut: "link", do: openLink },
]

export const runLinkKey = (id: string, view: EditorView, event: KeyboardEvent): boolean => {
  const press = readKeyPress(id, view, event)
  return press !== null && runKeyRules(rules, press)
}

export const linkKeys = keyPlugin(
  (view, event) => activeEditor !== null && runLinkKey(activeEditor.id, view, event),
)

/** Opens the list of notes for an "@" that came as a text. */
const openForText = (view: EditorView): void => {
  const { state } = view
  if (!activeEditor || isInCode(state) || isBehindBackquote(state)) return
  closeSuggestions()
  openSuperLink(view, state, activeEditor.id, true)
}

const composedAtSign = afterComposition(openForText)

/** Phones' keyboards and input methods send an "@" without its key, some of them as a composition. */
export const sentAtSign = new Plugin({
  props: {
    handleTextInput: (view, from, to, text, typed) => {
      if (text !== "@" || from !== to || view.composing) return false
      view.dispatch(typed())
      openForText(view)
      return true
    },
    handleDOMEvents: {
      compositionend: (view, event) => {
        if (event.data === "@") composedAtSign.start(view)
        return false
      },
    },
  },
})
