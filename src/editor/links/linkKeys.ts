/** The keys that link. They come with the tools that they open, until when an "@" is text. */

import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import {
  actionOfRules,
  type KeyAction,
  type KeyPress,
  type KeyRule,
  keyPlugin,
  readKeyPress,
} from "../keys/keyPress.ts"
import { closeSuggestions } from "../menus/suggestState.ts"
import { textBefore } from "../surface/editorText.ts"
import { isInCode } from "../surface/markCommands.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { setToolbarMode } from "../toolbar/formatToolbarStore.ts"
import { openSuperLink } from "../toolbar/superLink.ts"
import { editLinkAtCaret } from "./LinkHoverCard.tsx"
import { linkCardAtCaret, wikiEditAtCaret } from "./linkSpots.ts"
import { editWikiLinkAtCaret } from "./WikiEditCard.tsx"

/** Offers objects to link to, for the selection or for the "@" that is typed. */
const openAtSign = ({ id, view, state, isCaret }: KeyPress): void => {
  closeSuggestions()
  if (isCaret) view.dispatch(state.tr.insertText("@").scrollIntoView())
  openSuperLink(view, isCaret ? view.state : state, id, isCaret)
}

/** How to edit the link at the caret; null when there is none. */
const linkEditor = ({ view, state }: KeyPress): KeyAction => {
  const link = linkCardAtCaret(view, state)
  if (link) return () => editLinkAtCaret(link)
  const wikiLink = wikiEditAtCaret(view, state)
  return wikiLink && (() => editWikiLinkAtCaret(wikiLink))
}

/** What is typed becomes inline code with the second one. */
const isBehindBackquote = (state: EditorState): boolean =>
  textBefore(state).split("`").length % 2 === 0

const rules: readonly KeyRule[] = [
  {
    key: "@",
    when: ({ mod, state, isCaret }) =>
      !mod && !isInCode(state) && !(isCaret && isBehindBackquote(state)),
    do: openAtSign,
  },
  {
    shortcut: "link",
    when: ({ cell, isCaret }) => !cell && !isCaret,
    do: () => setToolbarMode("link"),
  },
  {
    shortcut: "link",
    when: press => !press.cell && linkEditor(press) !== null,
    do: press => linkEditor(press)!(),
  },
]

export const linkKeyAction = (id: string, view: EditorView, event: KeyboardEvent): KeyAction => {
  const press = readKeyPress(id, view, event)
  return press && actionOfRules(rules, press)
}

export const linkKeys = keyPlugin(
  (view, event) => activeEditor && linkKeyAction(activeEditor.id, view, event),
)
