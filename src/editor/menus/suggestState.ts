/** What is open at the caret, which keys reach before it can be seen. */
import type { EditorView } from "prosemirror-view"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { type LinkDisplay, linkDisplayOptions } from "#model/links/linkBlocks.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import type { SlashItem } from "./slashItems.ts"

/** A row of the list at the caret. */
export type SuggestItem =
  | {
      readonly kind: "object"
      readonly objectId: string
      readonly title: string
      readonly objectClassId: string
      /** The name that matched in place of the title. */
      readonly alias?: string
    }
  | {
      readonly kind: "newObject"
      readonly title: string
      readonly objectClassId: string
      /** A row of the choice of classes. */
      readonly pick?: true
    }
  /** Leads to the choice of classes. */
  | { readonly kind: "moreTypes"; readonly title: string }
  | {
      readonly kind: "block"
      readonly blockId: string
      readonly objectId: string
      readonly text: string
      /** Of a block that may not be on this device. */
      readonly content?: InlineContent
      readonly objectTitle: string
    }
  | {
      readonly kind: "tag"
      readonly objectId: string
      readonly title: string
      readonly alias?: string
    }
  | { readonly kind: "newTag"; readonly title: string }
  | { readonly kind: "emoji"; readonly emoji: string; readonly label: string }
  | { readonly kind: "slash"; readonly item: SlashItem }

export type SuggestItemOf<Kind extends SuggestItem["kind"]> = Extract<
  SuggestItem,
  { readonly kind: Kind }
>

/** A position in the editor's document with the box of the caret there, in pixels of the window. */
export interface CaretAnchor {
  readonly from: number
  readonly x: number
  readonly top: number
  /** The bottom. */
  readonly y: number
}

export interface DatePick extends CaretAnchor {
  /** YYYY-MM-DD */
  readonly selected: string
  /** The month on show, YYYY-MM. */
  readonly month: string
}

export type SuggestKind = "object" | "block" | "tag" | "emoji" | "slash"

/** The anchor is the first character of the trigger: choosing a row replaces all from there on. */
export interface SuggestMenu extends CaretAnchor {
  readonly open: boolean
  readonly kind: SuggestKind
  /** What was typed behind the trigger. */
  readonly query: string
  /** The highlighted row; -1 for none. */
  readonly index: number
  readonly items: readonly SuggestItem[]
  /** The title that a class is being chosen for. */
  readonly moreFor: string | null
  /** The calendar, which stands in place of the list. */
  readonly date: DatePick | null
}

const closed = { open: false, items: [], index: 0, moreFor: null, date: null } as const

export const suggestMenuState = createStateStore<SuggestMenu>({
  ...closed,
  kind: "object",
  query: "",
  from: 0,
  x: 0,
  top: 0,
  y: 0,
})

// How to show an address that was just pasted into an empty block

export interface LinkPasteMenu {
  readonly open: boolean
  /** The block with the address. */
  readonly id: string | null
  readonly src: string
  readonly options: readonly LinkDisplay[]
  readonly index: number
  /** The left and the bottom of the caret. */
  readonly x: number
  readonly y: number
}

export const linkPasteMenuState = createStateStore<LinkPasteMenu>({
  open: false,
  id: null,
  src: "",
  options: [],
  index: 0,
  x: 0,
  y: 0,
})

export const openLinkMenu = (view: EditorView, id: string, address: string): void => {
  const src = address.trim()
  const options = linkDisplayOptions(src)
  if (options.length < 2) return
  const { left: x, bottom: y } = view.coordsAtPos(view.state.selection.from)
  linkPasteMenuState.setState({ open: true, id, src, options, index: 0, x, y })
}

// Closing

const onClose: (() => void)[] = []

/** For what a list has under way when it closes. */
export const whenSuggestionsClose = (callback: () => void): void => {
  onClose.push(callback)
}

export const closeSuggestions = (): void => {
  for (const callback of onClose) callback()
  suggestMenuState.setState(closed)
  linkPasteMenuState.setState({ open: false })
}
