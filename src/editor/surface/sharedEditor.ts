/**
 * The page has one editor, which moves into whatever block, table cell or title is being edited.
 * The store's `editing` alone says where that is. Every change of the text goes to the store at
 * once, so that nothing is left behind when the editor moves on.
 */
import type { Node } from "prosemirror-model"
import { EditorState, type Plugin, TextSelection, type Transaction } from "prosemirror-state"
import { EditorView } from "prosemirror-view"
import { textLinkAt } from "#core/navigation/links/textLinks.ts"
import type { Block, ObjectPart } from "#model/blocks/block.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { cellContentAt } from "#model/kinds/table.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { setCaretReader } from "#model/store/outlineHooks.ts"
import {
  type CaretRequest,
  currentPane,
  type EditingState,
  findBlock,
  type OutlineState,
  resolvePane,
} from "#model/store/outlineState.ts"
import {
  dispatch,
  holdHistoryGroup,
  outlineStore,
  setEditing,
  setSelection,
} from "#model/store/outlineStore.ts"
import type { StateListener } from "#model/store/stateStore.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { composesEveryWord, coveredByKeyboard } from "#shared/lib/platform.ts"
import { isRightToLeft } from "#shared/lib/textDirection.ts"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "../content/schema.ts"
import { closeSuggestions } from "../menus/suggestState.ts"
import { dismissTriggers } from "../menus/triggers.ts"
import { closeFormatToolbar, showFormatToolbar } from "../toolbar/formatToolbarStore.ts"
import { loadHighlighter } from "../view/codeHighlighter.ts"
import { changeTo, keepToLine, placeCaret, readDomSelection, renewCaret } from "./caret.ts"
import { focusWithKeys, leaveComingCaret } from "./comingCaret.ts"
import { afterComposition } from "./composition.ts"
import { editorExtensions } from "./editorExtensions.ts"
import { holdsCode } from "./editorText.ts"
import { composedText } from "./inputRules.ts"
import { movePlaces } from "./keptPlaces.ts"
import { linkView, textReader } from "./textReader.ts"
import { forgetFocusTime, markFocused, takeFastKeys } from "./viewInternals.ts"
import "./editor.css"

interface ActiveEditor {
  readonly id: string
  readonly view: EditorView
}

/**
 * The block whose text the editor holds. It still names the last one after editing has ended: who
 * acts only during an edit compares it with the store's `editing`.
 */
export let activeEditor: ActiveEditor | null = null

/** What the editor was last mounted into, besides the block. */
interface Mount {
  readonly pane: string
  readonly cell: EditingState["cell"]
}

let mount: Mount = { pane: "main", cell: undefined }

/** Whose caret has been placed. The block may be drawn anew while one writes on. */
let placed: EditingState | null = null

/** Those that come first are asked first. */
let plugins: readonly Plugin[] = editorExtensions.plugins

/** What comes later than the editor finds it as it is, also in the middle of a word. */
export const changeEditorPlugins = (
  change: (plugins: readonly Plugin[]) => readonly Plugin[],
): void => {
  plugins = change(plugins)
  theView?.updateState(theView.state.reconfigure({ plugins }))
}

type Follower = (view: EditorView, id: string) => void

let follower: Follower = () => {}

/** Called after every change of the text or the selection, when the store has the text. */
export const followEditor = (follow: Follower): void => {
  follower = follow
}

// Blocks and documents

export const locateBlock = (
  id: string,
): { block: Block; objectId: string; part: ObjectPart } | null => {
  const { trees, objects } = outlineStore.getState()
  const found = findBlock(trees, id)
  const object = found && objects.get(found.objectId)
  return object && !isLive(object) ? null : found
}

export const liveBlockContent = (id: string): InlineContent | null => {
  const { editing, trees } = outlineStore.getState()
  if (activeEditor?.id === id && editing?.id === id) {
    return editorDocToContent(activeEditor.view.state.doc.toJSON())
  }
  return findBlock(trees, id)?.block.content ?? null
}

/** Merged or moved elsewhere, it can stand in another note as well, which says what was there before. */
const blockInPane = (state: OutlineState, pane: string, id: string): Block | undefined =>
  resolvePane(state, pane)?.tree.blocks.get(id)

/** What the editor shows of a block: the same values as long as it has nothing new to show. */
interface Shown {
  readonly content: InlineContent
  readonly kind: string | undefined
  readonly props: Block["props"]
}

const nothingShown: Shown = { content: [], kind: undefined, props: undefined }

const shownOf = (block: Block | undefined, cell: EditingState["cell"]): Shown => {
  if (!block) return nothingShown
  const { content, kind, props } = block
  if (!cell) return { content, kind, props: kind === "code" ? props : undefined }
  return { ...nothingShown, content: cellContentAt(block, cell) ?? [] }
}

const isSameShown = (a: Shown, b: Shown): boolean =>
  a.content === b.content && a.kind === b.kind && a.props === b.props

let shown = nothingShown

/** Null for content of a newer version, which must not be lost by editing what we know of it. */
const documentOf = ({ content, kind, props }: Shown): Node | null => {
  try {
    const doc = editorSchema.nodeFromJSON(contentToEditorDoc(content, kind, props))
    doc.check()
    return doc
  } catch (error) {
    console.error("This text can't be edited here", error)
    return null
  }
}

/** While it runs no block is active, or the new text would be written into the old one. */
const showDocument = (view: EditorView, doc: Node): void => {
  activeEditor = null
  const change = view.state.tr.replaceWith(0, view.state.doc.content.size, doc.content)
  change.setSelection(TextSelection.atStart(change.doc))
  view.updateState(view.state.apply(dismissTriggers(change)))
}

const activate = (id: string, view: EditorView): void => {
  activeEditor = { id, view }
  if (shown.kind === "code") void loadHighlighter()
}

/**
 * Moves the editor without taking its focus, where the browser can: a keyboard forgets the accent that was
 * pressed for the next letter as soon as the text field changes.
 */
const moveEditor = (view: EditorView, to: Element): void => {
  const root = view.dom.parentElement!
  if (root.parentElement === to) return
  const canKeepFocus = "moveBefore" in to && root.isConnected && to.isConnected
  if (canKeepFocus)
    (to as unknown as { moveBefore: Element["insertBefore"] }).moveBefore(root, null)
  else to.append(root)
}

let betweenLines: HTMLElement | null = null

/** For a line that goes, or is drawn without the editor, before the next one takes that. */
export const leaveHost = (host: Element): void => {
  const view = theView
  if (!view?.hasFocus() || !host.contains(view.dom) || !outlineStore.getState().editing) return
  betweenLines ??= document.createElement("div")
  betweenLines.style.cssText = "position: fixed; top: 0; left: 0; opacity: 0"
  if (!betweenLines.isConnected) document.body.append(betweenLines)
  moveEditor(view, betweenLines)
  // Where the next line isn't drawn, nobody writes.
  setTimeout(() => betweenLines?.replaceChildren())
}

/** Moves the editor into the host, with the text of the block or of the cell being edited. */
export const mountSharedEditor = (host: Element, id: string, caret: CaretRequest): void => {
  recheckTriggers.cancel()
  composedText.cancel()
  const view = sharedView()
  const outline = outlineStore.getState()
  closeSuggestions()
  closeFormatToolbar()
  const pane = currentPane(outline)
  const cell = outline.editing?.cell
  const next = shownOf(blockInPane(outline, pane, id), cell)
  const doc = documentOf(next)
  if (!doc) {
    setSelection({ anchor: id, head: id }, pane)
    leaveComingCaret()
    return
  }
  const isSameText = activeEditor?.id === id && view.state.doc.eq(doc)
  const isGoingOn = activeEditor?.id === id && placed === outline.editing
  const offset = view.state.selection.from - 1
  const isSamePlace = mount.pane === pane && String(mount.cell) === String(cell)
  if (!isSameText) showDocument(view, doc)
  else if (!isSamePlace) view.dispatch(dismissTriggers(view.state.tr))
  mount = { pane, cell }
  shown = next
  activate(id, view)
  view.dom.setAttribute(domAttributes.blockEditor, id)
  moveEditor(view, host)
  if (!isGoingOn) {
    composition = "none"
    placeCaret(view, caret)
  } else if (!isSameText) placeCaret(view, offset)
  placed = outline.editing
  focusWithKeys(view, () => {
    view.focus()
    forgetFocusTime(view)
    if (!isGoingOn) keepToLine(view, caret)
    // A line that was pressed stays where the pointer is; keys may have led out of sight.
    const staysPut = typeof caret === "object" && ("y" in caret || "unscrolled" in caret)
    if (!staysPut) view.dispatch(view.state.tr.scrollIntoView())
  })
}

// From the editor to the store

/**
 * What an input method writes while one chooses among its candidates is undone in one step, however
 * long that takes.
 */
let composition: "none" | "begun" | "written" = "none"

/** False when the store can't keep the text. */
const writeToStore = ({ id, view }: ActiveEditor): boolean => {
  if (composition === "written") holdHistoryGroup()
  else if (composition === "begun") composition = "written"
  const content = editorDocToContent(view.state.doc.toJSON())
  const { pane, cell } = mount
  const op: TreeOp = cell
    ? { type: "setTableCell", id, row: cell[0], column: cell[1], content }
    : { type: "setContent", id, content }
  if (dispatch(op, undefined, pane, { source: "editor" }).isTooLong) return false
  // Of all else that may have changed while an input method was composing, nothing is shown yet.
  const { content: written } = shownOf(blockInPane(outlineStore.getState(), pane, id), cell)
  shown = { ...shown, content: written }
  return true
}

/** A typed link whose name belongs to several objects fails; it stays as the text that it is. */
const updateSuggestions = ({ id, view }: ActiveEditor): void => {
  try {
    follower(view, id)
  } catch (error) {
    closeSuggestions()
    toastFailure(error)
  }
}

const dispatchTransaction = (view: EditorView, transaction: Transaction): void => {
  const before = view.state
  const { state, transactions } = before.applyTransaction(transaction)
  view.updateState(state)
  const active = activeEditor
  if (!active) return
  const changes = transactions.filter(({ docChanged }) => docChanged)
  const isChanged = changes.length > 0
  if (isChanged) {
    renewCaret(view)
    if (!writeToStore(active)) {
      view.updateState(before)
      return
    }
    for (const { mapping } of changes) movePlaces({ id: active.id, cell: mount.cell }, mapping)
  }
  if (!isChanged && state.selection.eq(before.selection)) return
  updateSuggestions(active)
  showFormatToolbar(view, active.id)
}

// From the store to the editor

/**
 * The block being edited was changed by something else: by a command that made it code, or on
 * another device while the caret rested. A new `editing` mounts the editor anew anyway.
 */
const followStore: StateListener<OutlineState> = (state, previous, source) => {
  const isOther = state.trees === previous.trees || state.editing !== previous.editing
  if (isOther || source === "editor") return
  showNews(state)
}

const showNews = (outline: OutlineState): void => {
  const active = activeEditor
  // With the caret nowhere it may come back there.
  if (!active || (outline.editing && outline.editing.id !== active.id)) return
  const block = blockInPane(outline, mount.pane, active.id)
  const next = shownOf(block, mount.cell)
  if (!block || isSameShown(next, shown)) return
  // A new text can't wait for the input method, which would write the old one over it.
  if (active.view.composing && next.content === shown.content) return
  const doc = documentOf(next)
  if (!doc) return
  shown = next
  const { id, view } = active
  if (view.state.doc.eq(doc)) return
  const { mapping, selection } = changeTo(readDomSelection(view), doc)
  const hasFocus = view.hasFocus()
  showDocument(view, doc)
  activate(id, view)
  movePlaces({ id, cell: mount.cell }, mapping)
  if (!hasFocus) return
  const { tr } = view.state
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, selection.anchor, selection.head)))
}

// Events

/**
 * Where only some texts are composed, no menu opens meanwhile. What an input method leaves behind may
 * open one everywhere.
 */
const recheckTriggers = afterComposition(view => {
  composition = "none"
  showNews(outlineStore.getState())
  if (activeEditor && view.hasFocus() && !view.composing) updateSuggestions(activeEditor)
})

const closeMenus = (): void => {
  composition = "none"
  recheckTriggers.cancel()
  closeSuggestions()
}

/** The toolbar, the popups and other windows may take the focus without ending the edit. */
const endEditingWithoutFocus = (view: EditorView): void => {
  const { editing } = outlineStore.getState()
  const isHeld =
    // The editor left one place, and the next is still being drawn.
    placed !== editing ||
    !document.hasFocus() ||
    view.hasFocus() ||
    isInside(document.activeElement, ["formatToolbar", "editorPopup"])
  if (isHeld || !editing) return
  closeFormatToolbar()
  setEditing(null)
}

/** On a link to an object or a block, which is one piece of the text. */
const isOnChip = ({ target }: Event): boolean =>
  (textLinkAt(target)?.target.type ?? "url") !== "url"

/** How near the caret may come to the edges of the page. Tools float over the lower one, also a table's. */
const roomAtEdges = {
  top: 8,
  right: 5,
  get bottom() {
    return Math.max(72, coveredByKeyboard() + (outlineStore.getState().editing?.cell ? 64 : 16))
  },
  left: 5,
}

/** The keyboards of phones would correct code as prose, down to its quotation marks. */
const asTyped = { spellcheck: "false", autocorrect: "off", autocapitalize: "off" }

/** Styles put the text right, but browsers select letters and words by this. */
const fromTheRight = { dir: "rtl" }

let theView: EditorView | null = null

/** How a screen reader calls the text; null for one of which there is no more to say. */
export const labelText = (label: string | null): void => {
  const text = label ?? translate("blockMenu.text")
  const { dom } = sharedView()
  if (dom.getAttribute("aria-label") !== text) dom.setAttribute("aria-label", text)
}

/** Made when the first block is edited, and never again. */
const sharedView = (): EditorView => {
  if (!theView) {
    theView = createView()
    labelText(null)
    takeFastKeys(theView)
  }
  return theView
}

const createView = (): EditorView =>
  new EditorView(document.createElement("div"), {
    state: EditorState.create({
      doc: editorSchema.nodeFromJSON(contentToEditorDoc([])),
      plugins,
    }),
    nodeViews: editorExtensions.nodeViews,
    markViews: { link: linkView },
    clipboardSerializer: editorExtensions.clipboardSerializer,
    domParser: textReader,
    // A browser that translates the page would write its translation into the note.
    attributes: state => ({
      ...(holdsCode(state) ? asTyped : isRightToLeft(state.doc.textContent) && fromTheRight),
      class: "outline-none",
      translate: "no",
      role: "textbox",
      "aria-multiline": "true",
    }),
    scrollThreshold: roomAtEdges,
    scrollMargin: roomAtEdges,
    dispatchTransaction: transaction => dispatchTransaction(sharedView(), transaction),
    handleDOMEvents: {
      compositionstart: () => {
        if (composesEveryWord()) recheckTriggers.cancel()
        else closeMenus()
        composition = "begun"
        return false
      },
      compositionend: view => {
        recheckTriggers.start(view)
        return false
      },
      keydown: view => {
        recheckTriggers.settle(view)
        return false
      },
      // The click opens the link elsewhere, so the selection stays.
      mousedown: (_view, event) => {
        const hasModifier = event.shiftKey || event.metaKey || event.ctrlKey
        const opensElsewhere = event.button === 1 || (event.button === 0 && hasModifier)
        if (!opensElsewhere || !isOnChip(event)) return false
        event.preventDefault()
        return true
      },
      focus: view => {
        markFocused(view)
        return false
      },
      blur: view => {
        closeMenus()
        setTimeout(() => endEditingWithoutFocus(view), 0)
        return false
      },
    },
  })

/** Whoever wrote in the text before a popup took the focus goes on there. */
export const returnToText = (): void => {
  if (outlineStore.getState().editing) activeEditor?.view.focus()
}

let isInstalled = false

/** Ties the editor to the store, once for the page. */
export const syncEditorKind = (): void => {
  if (isInstalled) return
  isInstalled = true
  setCaretReader(() => {
    if (!activeEditor?.view.hasFocus()) return null
    const { id, view } = activeEditor
    const offset = readDomSelection(view).selection.from - 1
    return { id, offset, isComposing: view.composing }
  })
  outlineStore.subscribe(followStore)
}
