/** The state of the toolbar for selected text: the place of the text and its formats. */
import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import type { CSSProperties } from "react"
import type { Block } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { type EditingState, findBlock } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { isInside } from "#shared/lib/overlays.ts"
import type { TextColor } from "../content/colors.ts"
import { holdsCode } from "../surface/editorText.ts"
import { isMarked, selectedLink, selectedTextColor } from "../surface/markCommands.ts"

type ToolbarMode = "main" | "link" | "color" | "kind" | "mention"

/** The text that will become a link to a note, as it was when the list of notes opened. */
export interface SuperLinkSnapshot {
  readonly state: EditorState
  readonly editing: EditingState
  readonly objectId: string
  readonly block: Block
  /** The selected text, to search notes for. */
  readonly text: string
  readonly from: number
  readonly to: number
  /** True if nothing was selected: the link then replaces a typed "@". */
  readonly insert: boolean
}

export interface ActiveFormats {
  readonly bold: boolean
  readonly italic: boolean
  readonly strike: boolean
  readonly underline: boolean
  readonly code: boolean
  readonly highlight: boolean
  /** The address of the link. */
  readonly link: string | null
  readonly textColor: TextColor | null
}

interface ToolbarAnchor {
  /** Where the selected text begins. */
  readonly left: number
  /** Its middle. */
  readonly x: number
  /** The top of the selected text in the window. */
  readonly y: number
  readonly bottom: number
}

export interface FormatToolbarState extends ToolbarAnchor {
  readonly open: boolean
  readonly mode: ToolbarMode
  readonly mention: SuperLinkSnapshot | null
  /** Positions in the editor's document. */
  readonly from: number
  readonly to: number
  readonly blockId: string | null
  /** True if the selected text was scrolled out of sight. */
  readonly hidden: boolean
  readonly kind: string | null
  readonly active: ActiveFormats
}

const noFormats: ActiveFormats = {
  bold: false,
  italic: false,
  strike: false,
  underline: false,
  code: false,
  highlight: false,
  link: null,
  textColor: null,
}

export const formatToolbarStore = createStateStore<FormatToolbarState>({
  open: false,
  mode: "main",
  mention: null,
  left: 0,
  x: 0,
  y: 0,
  bottom: 0,
  from: 0,
  to: 0,
  blockId: null,
  hidden: false,
  kind: null,
  active: noFormats,
})

const { getState, setState } = formatToolbarStore

export const closeFormatToolbar = (): void => setState({ open: false, mode: "main", mention: null })

export const setToolbarMode = (mode: ToolbarMode): void => {
  if (getState().open) setState({ mode })
}

export const toolbarAnchor = (view: EditorView, from: number, to: number): ToolbarAnchor => {
  const start = view.coordsAtPos(from, 1)
  const end = view.coordsAtPos(to, -1)
  const isOneLine = Math.abs(start.top - end.top) < 4
  return {
    left: start.left,
    x: isOneLine ? (start.left + end.left) / 2 : start.left + 160,
    y: Math.min(start.top, end.top),
    bottom: Math.max(start.bottom, end.bottom),
  }
}

const formatsOf = (state: EditorState): ActiveFormats => ({
  bold: isMarked(state, "bold"),
  italic: isMarked(state, "italic"),
  strike: isMarked(state, "strike"),
  underline: isMarked(state, "underline"),
  code: isMarked(state, "code"),
  highlight: isMarked(state, "highlight"),
  link: selectedLink(state),
  textColor: selectedTextColor(state),
})

export const isFocusInToolbar = (): boolean => isInside(document.activeElement, ["formatToolbar"])

/** Shows or hides the toolbar. Called after every change of the text and the selection. */
export const showFormatToolbar = (view: EditorView, blockId: string | null): void => {
  const { open, mode } = getState()
  const { state } = view
  if (state.selection.empty && !open) return
  if (mode !== "main" && isFocusInToolbar()) return
  const isWanted = !state.selection.empty && blockId && view.hasFocus() && !view.composing
  if (!isWanted || holdsCode(state)) {
    closeFormatToolbar()
    return
  }
  const { from, to } = state.selection
  setState({
    open: true,
    hidden: false,
    mode: "main",
    mention: null,
    ...toolbarAnchor(view, from, to),
    from,
    to,
    blockId,
    kind: findBlock(outlineStore.getState().trees, blockId)?.block.kind ?? null,
    active: formatsOf(state),
  })
}

/** Closes the toolbar when another line is edited. Must be called once. */
export const closeToolbarOnEditingChange = (): void => {
  outlineStore.subscribe(({ editing }, { editing: before }) => {
    const { open, blockId } = getState()
    if (!open || editing === before) return
    const isSamePlace =
      editing?.id === blockId &&
      (!before || (before.pane === editing.pane && String(before.cell) === String(editing.cell)))
    if (!isSamePlace) closeFormatToolbar()
  })
}

export type PressableItem =
  "bold" | "italic" | "strike" | "underline" | "code" | "link" | "color" | "kind"

const isPressed: Readonly<Record<PressableItem, (state: FormatToolbarState) => boolean>> = {
  bold: ({ active }) => active.bold,
  italic: ({ active }) => active.italic,
  strike: ({ active }) => active.strike,
  underline: ({ active }) => active.underline,
  code: ({ active }) => active.code,
  link: ({ active }) => active.link !== null,
  color: ({ active }) => active.highlight || active.textColor !== null,
  kind: ({ kind }) => kind !== null,
}

export const activeToolbarItems = (state: FormatToolbarState): PressableItem[] =>
  (Object.keys(isPressed) as PressableItem[]).filter(item => isPressed[item](state))

/** Only for blocks of text. In captions and cells the style would be that of the picture or table. */
export const canChangeKind = ({ kind }: FormatToolbarState): boolean =>
  kindHolds(kind, "text", "code")

// The place of the toolbar beside the text

export interface Size {
  readonly width: number
  readonly height: number
}

const gap = 8
const margin = 8

/** The height of the handles that phones draw below the selected text. */
const handles = 40

/** The height of the menu that phones show above the selected text. */
const systemMenu = 56

/** The window. `left` is where the page begins, beside the sidebar. */
interface Room extends Size {
  readonly left?: number
}

const insidePage = (left: number, { width }: Size, room: Room): number => {
  const rightmost = Math.max(margin, room.width - width - margin)
  return clamp(left, Math.min((room.left ?? 0) + margin, rightmost), rightmost)
}

const centredAt = (x: number, size: Size, room: Room): number => {
  const centre = room.width > 400 ? clamp(x, 200, room.width - 200) : room.width / 2
  return insidePage(centre - size.width / 2, size, room)
}

/**
 * Places the toolbar above the text, or below it if there is no room. On phones it is placed below first,
 * since the system's menu is above.
 */
export const placeToolbar = (
  { x, y, bottom }: ToolbarAnchor,
  size: Size,
  room: Room,
  isTouch: boolean,
): CSSProperties => {
  const lowest = Math.max(margin, room.height - size.height - margin)
  const above = y - gap - size.height
  const below = bottom + (isTouch ? handles : gap)
  const fitsAbove = above >= margin
  const fitsBelow = below <= lowest
  const isBelow = isTouch ? fitsBelow || !fitsAbove : !fitsAbove && fitsBelow
  const top = isBelow ? below : above - (isTouch ? systemMenu : 0)
  return { left: centredAt(x, size, room), top: clamp(top, margin, lowest) }
}
