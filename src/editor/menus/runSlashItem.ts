/*
 * Carries out the command that was picked in the slash menu. runSlashItem removes the typed text
 * and then either changes the kind of the block or looks the command up in a table of functions
 * with one common signature. Some of these change the outline at once, while others open a list, a
 * popup or a dialog that finishes the work later. Day links go their own way, since inserting the
 * link already replaces the typed text.
 */
import type { EditorView } from "prosemirror-view"
import {
  type ImportOptions,
  type InsertTarget,
  imageAccept,
  type MediaInsertState,
  mediaInsertStore,
  mediaTarget,
  pickFiles,
} from "#data/assets/importFiles.ts"
import { dailyNoteIdNow } from "#data/objects/datedNotes.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { tabsSpec } from "#model/kinds/calloutsAndTabs.ts"
import { newTableCells } from "#model/kinds/table.ts"
import { currentPane, editingState, resolvePane, tabPaneKey } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  dispatchAndSelect,
  historyGroup,
  outlineStore,
  resumeWriting,
  setEditing,
  setUndoCaret,
} from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { diagramEditorTarget, openDiagramEditor } from "#outline/state/diagramTarget.ts"
import { openEmojiPick } from "../emoji/EmojiPickPopup.tsx"
import { textStart } from "../surface/editorText.ts"
import { setKindAction } from "./blockStyles.ts"
import { openDatePick } from "./DatePickPopup.tsx"
import { insertObjectLink, withCreatedFlag } from "./linkInsertion.ts"
import { openNewPagePick } from "./NewPagePopup.tsx"
import type { SlashCommand, SlashItem } from "./slashItems.ts"
import { closeSuggestions } from "./suggestState.ts"

/** Runs a command in the block with the given id. `from` is the place of the slash. */
type Run = (view: EditorView, from: number, id: string) => void

const openList =
  (trigger: string): Run =>
  (view, from) => {
    // The typed command is already deleted, so the trigger lands where the slash was.
    view.dispatch(view.state.tr.insertText(trigger, from))
    view.focus()
  }

const newQuery = { filters: [], sorts: [{ field: "updated", desc: true }], layout: "table" }

const insertQuery: Run = (_view, _from, id) => {
  const spec: BlockSpec = { kind: "query", content: [], props: { query: newQuery } }
  dispatchAndFocus({ type: "insertMedia", id, blocks: [spec], writeOn: true })
}

// New tables and tabs get the caret. If they were only selected, typed letters would be commands.

const insertTable: Run = (_view, _from, id) => {
  const spec: BlockSpec = { kind: "table", content: [], props: { cells: newTableCells } }
  const { select } = dispatchAndSelect({ type: "insertMedia", id, blocks: [spec] })
  // Without a cell to edit, the table would stay merely selected.
  if (select) setEditing({ id: select.head, cell: [0, 0], caret: "start" })
}

const insertTabs: Run = (_view, _from, id) => {
  const spec = tabsSpec([1, 2].map(v0 => translate("tabsBlock.newTab", { v0 })))
  const { select, tree } = dispatchAndSelect({ type: "insertMedia", id, blocks: [spec] })
  // The caret belongs in the first line of the first tab, two levels below the new block. If
  // either level is empty, the block just stays selected.
  const [tab] = select ? childrenOf(tree, select.head) : []
  const [line] = tab ? childrenOf(tree, tab) : []
  if (!select || !line) return
  // Lines inside tabs are edited under a pane key of their own, made from the surrounding pane and
  // the tabs block.
  const pane = tabPaneKey(currentPane(outlineStore.getState()), select.head)
  setEditing({ id: line, pane, caret: "start" })
}

const importChosen =
  (accept: string, options?: ImportOptions): Run =>
  (view, _from, id) => {
    const target = mediaTarget(id)
    view.focus()
    // Without a target the text only gets the focus back, and no file picker opens.
    if (target) pickFiles(target, accept, options)
  }

/** Opens a dialog. If it is cancelled, the caret returns to the text. */
const openDialog =
  (stateFor: (target: InsertTarget) => Partial<MediaInsertState>): Run =>
  (view, _from, id) => {
    const target = mediaTarget(id)
    view.focus()
    if (target) mediaInsertStore.setState(stateFor(target))
  }

const openLinkDialog = (kind: "video" | "webembed" | "bookmark"): Run =>
  openDialog(target => ({ linkTarget: { kind, target } }))

/**
 * The Record type demands an entry for each SlashCommand, so a new command doesn't compile until
 * it is added here. Kinds and days are handled in runSlashItem.
 */
const commands: Readonly<Record<SlashCommand, Run>> = {
  link: openList("[["),
  blockRef: openList("(("),
  tag: openList("#"),
  newPage: openNewPagePick,
  emoji: openEmojiPick,
  date: openDatePick,
  tabs: insertTabs,
  table: insertTable,
  query: insertQuery,
  image: importChosen(imageAccept, { imagesOnly: true }),
  file: importChosen(""),
  audio: importChosen("audio/*"),
  video: openLinkDialog("video"),
  webembed: openLinkDialog("webembed"),
  bookmark: openLinkDialog("bookmark"),
  database: openDialog(databaseTarget => ({ databaseTarget })),
  embed: openDialog(embedTarget => ({ embedTarget })),
  template: openDialog(templateTarget => ({ templateTarget })),
  diagram: (_view, from, id) => {
    const place = mediaTarget(id)
    // Read before the dispatch, which ends the editing, because writeOn needs the same pane later.
    const pane = currentPane(outlineStore.getState())
    const spec: BlockSpec = { kind: "diagram", content: [] }
    const op = { type: "insertMedia", id, blocks: [spec], writeOn: true } as const
    // Here select is the new diagram and focus the line to write on in afterwards.
    const { select, focus } = dispatch(op, () => editingState(null))
    if (!select || !focus || !place) return
    const { objectId, part } = place
    openDiagramEditor({ objectId, part, blockId: select.head })
    const writeOn = () => {
      resumeWriting({ editing: { id: focus.id, pane, caret: focus.at } })
      // If nothing was drawn, the diagram is removed and the caret returns to the line.
      resumeWriting({ editing: { id, pane, caret: from - 1 } })
    }
    // Waits for the diagram editor to close, which empties its target. This has to come after the
    // editor is opened, as the target may be empty before that too.
    onceState(diagramEditorTarget, ({ target }) => !target, writeOn)
  },
  divider: (view, _from, id) => {
    dispatchAndFocus({ type: "makeDivider", id })
    view.focus()
  },
}

const setKind = (id: string, kind: BlockKind | null, lang?: string): void => {
  const state = outlineStore.getState()
  // The tree is undefined if the current pane can't be resolved, and setKindAction gets it as it
  // is.
  const tree = resolvePane(state, currentPane(state))?.tree
  dispatch({ ...setKindAction(tree, [id], kind), ...(lang && { lang }) })
  if (lang === "tikz") emitEvent("tikz.inserted", { via: "slash" })
}

/** Deletes the text from the slash to the caret and runs the command. */
export const runSlashItem = (view: EditorView, from: number, { action }: SlashItem): void => {
  // Without an edited block the typed text is still deleted, but no command runs. A day link needs
  // no id.
  const id = outlineStore.getState().editing?.id
  closeSuggestions()
  if (action.type === "day") {
    // An offset of 0 is today and 1 is tomorrow.
    const day = addDays(todayString(), action.offset)
    // Without `to`, the link replaces everything from the slash to the caret. The note is made
    // inside the callback, so that withCreatedFlag can look at the objects before it exists.
    insertObjectLink(
      view,
      from,
      withCreatedFlag(() => dailyNoteIdNow(day)),
    )
    return
  }
  // Other commands open a list or a dialog first, and may change nothing.
  const isAtOnce = /^(?:kind|tabs|table|query|divider)$/.test(action.type)
  const run = () => {
    // The caret ends the typed text. For “/table” with the slash at 5 it stands at 11, and 5 to 11
    // is deleted.
    const { from: to } = view.state.selection
    view.dispatch(view.state.tr.delete(from, to))
    // Undo brings the typed command back with the caret behind it. The caret is counted from the
    // start of the text, hence the subtraction.
    if (isAtOnce) setUndoCaret(to - textStart)
    if (!id) return
    if (action.type === "kind") {
      setKind(id, action.kind, action.lang)
      view.focus()
    } else commands[action.type](view, from, id)
  }
  // In one group, the deletion and the change are undone together.
  if (isAtOnce) historyGroup(run)
  else run()
}
