/*
 * Shows the suggestions at the caret while the focus stays in the editor. Everything it draws
 * comes from the shared menu state: the kind sets the label and width, the items become rows, and
 * the index tells which one is highlighted. A pressed row goes to `chooseSuggestion` together with
 * the position where the suggestion began. The list changes that state only through the functions
 * that close it or lead back from the choice of a type.
 */
import { Fragment, useLayoutEffect, useRef } from "react"
import { normalizeSearchQuery } from "#data/api/debouncedSearch.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useChosenRow } from "#shared/controls/chosenRow.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { EditorPopup, useOutsideClose } from "./EditorPopup.tsx"
import { hideMoreTypes } from "./objectSuggestions.ts"
import { placeAtCaret, useViewportChanges } from "./placeAtCaret.ts"
import { BackRow, SuggestRow } from "./SuggestRow.tsx"
import { slashGroups } from "./slashItems.ts"
import { chooseSuggestion } from "./suggestions.ts"
import {
  closeSuggestions,
  type SuggestItem,
  type SuggestKind,
  type SuggestMenu,
  suggestMenuState,
} from "./suggestState.ts"

/**
 * Reads the start position at the moment of the choice, not from the last render. Without an
 * active editor nothing is chosen.
 */
const choose = (item: SuggestItem): void => {
  const { from } = suggestMenuState.getState()
  if (activeEditor) chooseSuggestion(activeEditor.view, from, item)
}

// Around the rows

const labels: Readonly<Record<SuggestKind, MessageKey>> = {
  object: "suggestPopup.chooseObject",
  tag: "suggestPopup.chooseTag",
  emoji: "iconCover.searchEmoji",
  slash: "suggestPopup.slashMenu",
  block: "suggestPopup.searchBlocks",
}

/**
 * Used only when there are no items. For notes it asks for a title whatever was typed. For the
 * other kinds, a query that normalizes to null asks for text, and any other reports that nothing
 * was found.
 */
const emptyText = ({ kind, query }: SuggestMenu): MessageKey => {
  if (kind === "object") return "suggestPopup.enterATitle"
  return normalizeSearchQuery(query) === null
    ? "suggestPopup.enterTextToSearchBlocks"
    : "searchDialog.noResults"
}

/** The line below the list that explains its keys. */
const footerText = ({ kind, index, items, moreFor }: SuggestMenu): MessageKey | null => {
  // The footer explains keys, which a device with touch alone usually lacks.
  if (hasCoarsePointerOnly()) return null
  if (kind === "tag") {
    // An index below 0 means that no row is highlighted. Then the first item decides: a tag still
    // to be created gets its own hint, and anything else, even an empty list, gets the one for
    // picking.
    if (index >= 0) return "suggestPopup.tagHint"
    return items[0]?.kind === "newTag" ? "suggestPopup.tagHintNew" : "suggestPopup.tagHintPick"
  }
  // While `moreFor` holds a title, the list shows types instead of notes, and this hint is left
  // out.
  return kind === "object" && moreFor === null ? "suggestPopup.cancelReference" : null
}

/**
 * Commands without an entry in `slashGroups` get no caption, nor do items of other kinds. The list
 * asks for captions only while the query is empty.
 */
const GroupCaption = ({ item }: { readonly item: SuggestItem }) => {
  const caption = item.kind === "slash" && slashGroups[item.item.id]
  return caption && <div className="menu-caption not-first:mt-2">{translate(caption)}</div>
}

export const SuggestList = () => {
  useLanguage()
  useViewportChanges()
  const menu = useStateStore(suggestMenuState, state => state)
  const { kind, items, index, moreFor } = menu
  const list = useRef<HTMLDivElement>(null)
  // Runs before the browser paints, so the highlighted row isn't first seen out of view. `items`
  // is a dependency because a new list can keep the same index. With "nearest" a row that is
  // already visible doesn't move, and with no row highlighted nothing happens.
  useLayoutEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" })
  }, [index, items])
  const popup = useRef<HTMLDivElement>(null)
  useChosenRow(popup)
  useOutsideClose(popup, closeSuggestions)
  // Leaves 16 pixels of the window's width free: in a window 300 wide, 320 shrinks to 284, while
  // the 256 for emoji still fits.
  const width = Math.min(kind === "emoji" ? 256 : 320, innerWidth - 16)
  const footer = footerText(menu)
  // With the focus in the editor, the popup doesn't stop key events as it does for a popup that
  // has the focus itself.
  return (
    <EditorPopup
      shielded
      ref={popup}
      role="listbox"
      aria-label={translate(labels[kind])}
      data-suggest=""
      focus="editor"
      className="flex flex-col"
      style={{ width, ...placeAtCaret(menu, width) }}
    >
      <div
        ref={list}
        role="group"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: What scrolls can be reached without a mouse.
        tabIndex={0}
        className="min-h-0 overflow-y-auto overscroll-contain p-1.25 outline-none"
      >
        {moreFor !== null && (
          <BackRow data-suggest-back="" title={moreFor} onBack={hideMoreTypes} />
        )}
        {items.map((item, at) => (
          <Fragment key={at}>
            {!menu.query && <GroupCaption item={item} />}
            <SuggestRow item={item} isHighlighted={at === index} onChoose={() => choose(item)} />
          </Fragment>
        ))}
        {!items.length && (
          <div className="px-2.25 py-1.75 text-muted-foreground">{translate(emptyText(menu))}</div>
        )}
      </div>
      {footer && (
        <div
          data-tag-hint={kind === "tag" ? "" : undefined}
          className="flex-none border-t border-border px-3.5 py-1.5 text-xs text-muted-foreground"
        >
          {translate(footer)}
        </div>
      )}
    </EditorPopup>
  )
}
