/**
 * The page has a single editor, which moves into the block, table cell or title that is being edited. The
 * store's `editing` alone says where that is. Every change of the text goes to the store at once, so
 * nothing is lost when the editor moves on.
 */
import type { Node } from "prosemirror-model"
import { EditorState, type Plugin, TextSelection, type Transaction } from "prosemirror-state"
import { EditorView } from "prosemirror-view"
import { textLinkAt } from "#core/navigation/links/textLinks.ts"
import type { Block, ObjectPart } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { cellContentAt } from "#model/kinds/table.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { setCaretReader, setFocusText } from "#model/store/outlineHooks.ts"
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
import { moveOffsets } from "#model/store/places.ts"
import type { StateListener } from "#model/store/stateStore.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { isInPopup } from "#shared/lib/keyOwner.ts"
import { isRightToLeft } from "#shared/lib/textDirection.ts"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "../content/schema.ts"
import { closeSuggestions } from "../menus/suggestState.ts"
import { dismissTriggers } from "../menus/triggers.ts"
import { focusWithHeldText, isCaretComing, leaveComingCaret } from "../nextWord/comingCaret.ts"
import { closeFormatToolbar, showFormatToolbar } from "../toolbar/formatToolbarStore.ts"
import { loadHighlighter } from "../view/codeHighlighter.ts"
import { chooseSideOfWrap, placeCaret, readDomSelection, renewCaret, selectionIn } from "./caret.ts"
import { measureRoomBeforeInput, roomAtEdges, staysUnderPointer } from "./caretRoom.ts"
import { afterComposition } from "./composition.ts"
import { editorExtensions } from "./editorExtensions.ts"
import { holdsCode, textStart } from "./editorText.ts"
import { composedText } from "./inputRules.ts"
import { linkView, textReader } from "./textReader.ts"
import { forgetFocusTime, markFocused, readInputBeforeKeys } from "./viewInternals.ts"
import "./editor.css"

interface ActiveEditor {
  readonly id: string
  readonly view: EditorView
}

/**
 * The block whose text is in the editor. It stays set after editing has ended, so code for running edits
 * must compare it with the store's `editing`.
 */
export let activeEditor: ActiveEditor | null = null

/** The pane and cell in which the editor was last mounted. */
interface Mount {
  readonly pane: string
  readonly cell: EditingState["cell"]
}

let mount: Mount = { pane: "main", cell: undefined }

/** The value of `editing` whose caret was placed. The block can be drawn anew while somebody writes. */
let placed: EditingState | null = null

/** The first plugins get keys first. */
let plugins: readonly Plugin[] = editorExtensions.plugins

/** Changes the plugins. Parts that load later can thus join in the middle of a word. */
export const changeEditorPlugins = (
  change: (plugins: readonly Plugin[]) => readonly Plugin[],
): void => {
  plugins = change(plugins)
  theView?.updateState(theView.state.reconfigure({ plugins }))
}

type Follower = (view: EditorView, id: string) => void

let follower: Follower = () => {}

/** Sets the function to call after every change of the text, once the store has it. */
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

/** The block in the pane's own note. After a merge or a move, another note can still have an older copy. */
const blockInPane = (state: OutlineState, pane: string, id: string): Block | undefined =>
  resolvePane(state, pane)?.tree.blocks.get(id)

/** The parts of a block that the editor shows. Each change replaces their objects. */
interface Shown {
  readonly content: InlineContent
  readonly kind: string | undefined
  readonly props: Block["props"]
}

const nothingShown: Shown = { content: [], kind: undefined, props: undefined }

const shownOf = (block: Block | undefined, cell: EditingState["cell"]): Shown => {
  if (!block) return nothingShown
  const { content, kind, props } = block
  if (!cell) return { content, kind, props: kindHolds(kind, "code") ? props : undefined }
  return { ...nothingShown, content: cellContentAt(block, cell) ?? [] }
}

const isSameShown = (a: Shown, b: Shown): boolean =>
  a.content === b.content && a.kind === b.kind && a.props === b.props

let shown = nothingShown

/** The document for the editor. Null for content of a newer version, which would be lost by editing. */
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

/** Replaces the editor's document. Without an active block, so that the old one doesn't get the new text. */
const showDocument = (view: EditorView, doc: Node): void => {
  activeEditor = null
  const change = view.state.tr.replaceWith(0, view.state.doc.content.size, doc.content)
  change.setSelection(TextSelection.atStart(change.doc))
  view.updateState(view.state.apply(dismissTriggers(change)))
}

const activate = (id: string, view: EditorView): void => {
  activeEditor = { id, view }
  if (kindHolds(shown.kind, "code")) void loadHighlighter()
}

/**
 * Moves the editor's element, without losing the focus if the browser can do that: a keyboard forgets a
 * pressed accent when the text field changes.
 */
const moveEditor = (view: EditorView, to: Element): void => {
  const root = view.dom.parentElement!
  if (root.parentElement === to) return
  const canKeepFocus = "moveBefore" in to && root.isConnected && to.isConnected
  if (canKeepFocus)
    (to as unknown as { moveBefore: Element["insertBefore"] }).moveBefore(root, null)
  else to.append(root)
}

/**
 * Moves the editor into its line, without scrolling the page. Chromium would put a caret near the window's
 * edge into its middle, unless that is in a fixed element.
 */
const moveIntoLine = (view: EditorView, host: HTMLElement): void => {
  const { style } = view.dom.parentElement!
  style.position = "fixed"
  moveEditor(view, host)
  // It scrolls when the layout is computed.
  host.getBoundingClientRect()
  style.position = ""
}

let betweenLines: HTMLElement | null = null

/** Keeps the editor in the page while its line is removed or drawn anew, until the next line takes it. */
export const keepEditorInPage = (host: Element): void => {
  const view = theView
  if (!view?.hasFocus() || !host.contains(view.dom) || !outlineStore.getState().editing) return
  betweenLines ??= document.createElement("div")
  betweenLines.style.cssText = "position: fixed; top: 0; left: 0; opacity: 0"
  if (!betweenLines.isConnected) document.body.append(betweenLines)
  moveEditor(view, betweenLines)
  // If no other line is drawn, nobody writes any more.
  setTimeout(() => betweenLines?.replaceChildren())
}

/** Moves the editor into the element, with the text of the block or of the edited cell. */
export const mountSharedEditor = (host: HTMLElement, id: string, caret: CaretRequest): void => {
  recheckTriggers.cancel()
  composedText.cancel()
  // A page that is scrolled to its end would scroll up while its new line is still empty.
  host.style.height = "1e6px"
  const view = sharedView()
  const outline = outlineStore.getState()
  closeSuggestions()
  closeFormatToolbar()
  const pane = currentPane(outline)
  const cell = outline.editing?.cell
  const next = shownOf(blockInPane(outline, pane, id), cell)
  const doc = documentOf(next)
  if (!doc) {
    host.style.height = ""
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
  moveIntoLine(view, host)
  host.style.height = ""
  if (!isGoingOn) {
    composition = "none"
    placeCaret(view, caret)
  } else if (!isSameText) placeCaret(view, offset)
  placed = outline.editing
  focusWithHeldText(view, () => {
    // The text gets the focus once the popup closes.
    if (isInPopup(document.activeElement)) return
    view.focus()
    forgetFocusTime(view)
    if (!isGoingOn) chooseSideOfWrap(view, caret)
    // A line that was pressed stays under the pointer. After keys, the caret can be out of sight.
    const staysPut = typeof caret === "object" && ("y" in caret || "unscrolled" in caret)
    if (!staysPut) view.dispatch(view.state.tr.scrollIntoView())
  })
}

// From the editor to the store

/** The state of an input method. All candidates that it writes for a word are one step to undo. */
let composition: "none" | "begun" | "written" = "none"

/** Writes the text to the store. False if it is too long to keep. */
const writeToStore = ({ id, view }: ActiveEditor): boolean => {
  if (composition === "written") holdHistoryGroup()
  else if (composition === "begun") composition = "written"
  const content = editorDocToContent(view.state.doc.toJSON())
  const { pane, cell } = mount
  const op: TreeOp = cell
    ? { type: "setTableCell", id, row: cell[0], column: cell[1], content }
    : { type: "setContent", id, content }
  if (dispatch(op, undefined, pane, { source: "editor" }).isTooLong) return false
  // Only the text is up to date: other changes that came during the composition are still to be shown.
  const { content: written } = shownOf(blockInPane(outlineStore.getState(), pane, id), cell)
  shown = { ...shown, content: written }
  return true
}

/** Updates the menus. A typed link whose title belongs to several notes fails and stays text. */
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
    for (const { mapping } of changes) {
      moveOffsets(
        { id: active.id, cell: mount.cell },
        offset => mapping.map(offset + textStart, -1) - textStart,
      )
    }
  }
  if (!isChanged && state.selection.eq(before.selection)) return
  // A list is for what was typed just now. Opened by a caret that passes, it would take the next keys. An input
  // method can move the caret after it has changed the text.
  if (isChanged || view.composing) updateSuggestions(active)
  else closeSuggestions()
  showFormatToolbar(view, active.id)
}

// From the store to the editor

/**
 * Shows changes of the edited block that came from elsewhere: from a command, or from another device. A
 * new `editing` mounts the editor anew anyway.
 */
const followStore: StateListener<OutlineState> = (state, previous, source) => {
  const isOther = state.trees === previous.trees || state.editing !== previous.editing
  if (isOther || source === "editor") return
  showNews(state)
}

const showNews = (outline: OutlineState): void => {
  const active = activeEditor
  // Without a caret, the editor can still come back to this block.
  if (!active || (outline.editing && outline.editing.id !== active.id)) return
  const block = blockInPane(outline, mount.pane, active.id)
  const next = shownOf(block, mount.cell)
  if (!block || isSameShown(next, shown)) return
  // A new text can't wait for the end of a composition, which would write the old text over it.
  if (active.view.composing && next.content === shown.content) return
  const doc = documentOf(next)
  if (!doc) return
  shown = next
  const { id, view } = active
  if (view.state.doc.eq(doc)) return
  const { anchor, head } = selectionIn(doc, readDomSelection(view))
  showDocument(view, doc)
  activate(id, view)
  const { tr } = view.state
  const change = tr.setSelection(TextSelection.create(tr.doc, anchor, head))
  if (view.hasFocus()) view.dispatch(change)
  // A popup has the focus, so no menu opens at the caret.
  else view.updateState(view.state.apply(change))
}

// Events

/** Opens menus for text that was composed, since few input methods write it as it is meant before. */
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

/** Ends the edit when the editor loses the focus, except to what lies above the page, and to another window. */
const endEditingWithoutFocus = (view: EditorView): void => {
  const { editing } = outlineStore.getState()
  const isHeld =
    // The next line isn't drawn yet.
    placed !== editing ||
    !document.hasFocus() ||
    view.hasFocus() ||
    isInPopup(document.activeElement)
  if (isHeld || !editing) return
  closeFormatToolbar()
  setEditing(null)
}

/** Whether the event is on a link to a note or a block, which is a single character of the text. */
const isOnChip = ({ target }: Event): boolean =>
  (textLinkAt(target)?.target.type ?? "url") !== "url"

/** Otherwise the keyboards of phones would correct code like prose. */
const asTyped = { spellcheck: "false", autocorrect: "off", autocapitalize: "off" }

/** Styles already align the text, but browsers need this to select letters and words. */
const fromTheRight = { dir: "rtl" }

let theView: EditorView | null = null

/** Names the text for screen readers. Null for the usual name. */
export const labelText = (label: string | null): void => {
  const text = label ?? translate("blockMenu.text")
  const { dom } = sharedView()
  if (dom.getAttribute("aria-label") !== text) dom.setAttribute("aria-label", text)
}

/** The editor, which is made when the first block is edited. */
const sharedView = (): EditorView => {
  if (!theView) {
    theView = createView()
    labelText(null)
    readInputBeforeKeys(theView)
    measureRoomBeforeInput(theView)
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
    // Otherwise a translated page would be written into the note.
    attributes: state => ({
      ...(holdsCode(state) ? asTyped : isRightToLeft(state.doc.textContent) && fromTheRight),
      class: "outline-none",
      translate: "no",
      role: "textbox",
      "aria-multiline": "true",
    }),
    scrollThreshold: roomAtEdges,
    scrollMargin: roomAtEdges,
    handleScrollToSelection: staysUnderPointer,
    dispatchTransaction: transaction => dispatchTransaction(sharedView(), transaction),
    handleDOMEvents: {
      compositionstart: () => {
        // Whether an open list stays is decided by the first letters.
        recheckTriggers.cancel()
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
      // The click opens the link elsewhere and must not change the selection.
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

let isInstalled = false

/** Connects the editor with the store. Only the first call counts. */
export const connectEditor = (): void => {
  if (isInstalled) return
  isInstalled = true
  setCaretReader(() => {
    if (!activeEditor) return null
    const { id, view } = activeEditor
    const offset = readDomSelection(view).selection.from - 1
    return { id, offset, isComposing: view.composing }
  })
  // Letters that were typed ahead take the focus along when they come into the text.
  setFocusText(() => isCaretComing() || activeEditor?.view.focus())
  outlineStore.subscribe(followStore)
  // From a popup, the focus can go on to another place in the page.
  document.addEventListener("focusin", ({ relatedTarget }) => {
    if (theView && isInPopup(relatedTarget)) setTimeout(endEditingWithoutFocus, 0, theView)
  })
}
