import { Fragment, useEffect, useLayoutEffect, useReducer, useRef } from "react"
import { normalizeSearchQuery } from "#data/api/debouncedSearch.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useChosenRow } from "#shared/controls/chosenRow.ts"
import { type PopupPosition, placePopup } from "#shared/lib/placePopup.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { EditorPopup, useOutsideClose } from "./EditorPopup.tsx"
import { hideMoreTypes } from "./objectSuggestions.ts"
import { BackRow, SuggestRow } from "./SuggestRow.tsx"
import { slashGroups } from "./slashItems.ts"
import { chooseSuggestion } from "./suggestions.ts"
import {
  type CaretAnchor,
  closeSuggestions,
  type SuggestItem,
  type SuggestKind,
  type SuggestMenu,
  suggestMenuState,
} from "./suggestState.ts"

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

const emptyText = ({ kind, query }: SuggestMenu): MessageKey => {
  if (kind === "object") return "suggestPopup.enterATitle"
  return normalizeSearchQuery(query) === null
    ? "suggestPopup.enterTextToSearchBlocks"
    : "searchDialog.noResults"
}

/** The line below the list that explains its keys. */
const footerText = ({ kind, index, items, moreFor }: SuggestMenu): MessageKey | null => {
  if (hasCoarsePointerOnly()) return null
  if (kind === "tag") {
    if (index >= 0) return "suggestPopup.tagHint"
    return items[0]?.kind === "newTag" ? "suggestPopup.tagHintNew" : "suggestPopup.tagHintPick"
  }
  return kind === "object" && moreFor === null ? "suggestPopup.cancelReference" : null
}

// Placement

const shellBottom = (): number =>
  parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--shell-bottom")) || 0

/** The height of some four rows. With less room, the list stands beside the line. */
const leastHeight = 160
/** The room that the list leaves for the typed text, in pixels. */
const typedWidth = 104

/** Places the list beside the line, for phones in landscape: above the keyboard there is little else. */
const placeBeside = (x: number, width: number, viewTop: number, viewBottom: number) => {
  const left = [x + typedWidth, x - width - 16].find(
    each => each >= 8 && each + width <= innerWidth - 8,
  )
  return left && { left, top: viewTop + 8, maxHeight: viewBottom - viewTop - 16 }
}

/** Places the list. On phones the keyboard covers a part of the window. */
const placeSuggestPopup = ({ x, top, y: bottom }: CaretAnchor, width: number): PopupPosition => {
  const viewTop = visualViewport?.offsetTop ?? 0
  const viewHeight = visualViewport?.height ?? innerHeight
  const viewBottom = Math.min(viewTop + viewHeight, innerHeight - shellBottom())
  const isLow = Math.max(top - viewTop, viewBottom - bottom) < leastHeight
  const beside = isLow && placeBeside(x, width, viewTop, viewBottom)
  if (beside) return beside
  const place = placePopup(
    { x, top, bottom },
    { width: innerWidth, height: innerHeight },
    {
      clampX: { width, margin: 8 },
      vertical: {
        kind: "roomier",
        gap: 4,
        margin: 8,
        roomy: 240,
        minHeight: 120,
        viewTop,
        viewBottom,
      },
    },
  )
  // A long list must not cover the text around the line.
  return { ...place, maxHeight: Math.min(place.maxHeight ?? innerHeight, innerHeight / 2) }
}

const useViewportChanges = (): void => {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const viewport = visualViewport
    viewport?.addEventListener("resize", redraw)
    viewport?.addEventListener("scroll", redraw)
    return () => {
      viewport?.removeEventListener("resize", redraw)
      viewport?.removeEventListener("scroll", redraw)
    }
  }, [])
}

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
  useLayoutEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" })
  }, [index, items])
  const popup = useRef<HTMLDivElement>(null)
  useChosenRow(popup)
  useOutsideClose(popup, closeSuggestions)
  const width = Math.min(kind === "emoji" ? 256 : 320, innerWidth - 16)
  const footer = footerText(menu)
  return (
    <EditorPopup
      shielded
      ref={popup}
      role="listbox"
      aria-label={translate(labels[kind])}
      data-suggest=""
      focus="editor"
      keepFocus="always"
      className="flex flex-col"
      style={{ width, ...placeSuggestPopup(menu, width) }}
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
