/** The lists and the calendar at the caret. Keys use this state before the lists can be seen. */
import type { EditorView } from "prosemirror-view"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { type LinkDisplay, linkDisplayOptions } from "#model/links/linkBlocks.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import type { EmojiEntry } from "../emoji/emojiLookup.ts"
import type { SlashItem } from "./slashItems.ts"

/** A row of the list at the caret. */
export type SuggestItem =
  | {
      readonly kind: "object"
      readonly objectId: string
      readonly title: string
      readonly objectClassId: string
      /** The alias that matched instead of the title. */
      readonly alias?: string
    }
  | {
      readonly kind: "newObject"
      readonly title: string
      readonly objectClassId: string
      /** Set for a row in the choice of types. */
      readonly pick?: true
    }
  /** The row that opens the choice of types. */
  | { readonly kind: "moreTypes"; readonly title: string }
  | {
      readonly kind: "block"
      readonly blockId: string
      readonly objectId: string
      readonly text: string
      /** The content of a block that may not be on this device. */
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
  | ({ readonly kind: "emoji" } & EmojiEntry)
  | { readonly kind: "slash"; readonly item: SlashItem }

export type SuggestItemOf<Kind extends SuggestItem["kind"]> = Extract<
  SuggestItem,
  { readonly kind: Kind }
>

/** A position in the editor's document, with the place of the caret there in pixels of the window. */
export interface CaretAnchor {
  readonly from: number
  readonly x: number
  readonly top: number
  /** The bottom of the caret. */
  readonly y: number
}

export interface DatePick extends CaretAnchor {
  /** YYYY-MM-DD */
  readonly selected: string
  /** The month that the calendar shows, YYYY-MM. */
  readonly month: string
}

export type SuggestKind = "object" | "block" | "tag" | "emoji" | "slash"

/** The open list. Choosing a row replaces the text from the trigger to the caret. */
export interface SuggestMenu extends CaretAnchor {
  readonly open: boolean
  readonly kind: SuggestKind
  /** The text behind the trigger. */
  readonly query: string
  /** The index of the highlighted row, or -1. */
  readonly index: number
  readonly items: readonly SuggestItem[]
  /** The title of a new object while its type is being chosen. */
  readonly moreFor: string | null
  /** The calendar, which is shown instead of the list. */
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

// The menu with ways to show an address that was pasted into an empty block

export interface LinkPasteMenu {
  readonly open: boolean
  /** The block with the address. */
  readonly id: string
  readonly src: string
  readonly options: readonly LinkDisplay[]
  readonly index: number
  /** The left and the bottom of the caret. */
  readonly x: number
  readonly y: number
}

export const linkPasteMenuState = createStateStore<LinkPasteMenu>({
  open: false,
  id: "",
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

/** Adds a function that is called when the lists close, to cancel a search for example. */
export const whenSuggestionsClose = (callback: () => void): void => {
  onClose.push(callback)
}

export const closeSuggestions = (): void => {
  for (const callback of onClose) callback()
  suggestMenuState.setState(closed)
  linkPasteMenuState.setState({ open: false })
}
