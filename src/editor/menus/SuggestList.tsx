import { ArrowLeft, ChevronRight, Hash, Plus } from "lucide-react"
import {
  type ComponentType,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
} from "react"
import { flushSync } from "react-dom"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { classLabel } from "#core/navigation/classLooks/classLabels.ts"
import { normalizeSearchQuery } from "#data/api/debouncedSearch.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { type PopupPosition, placePopup } from "#shared/lib/placePopup.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { activeEditor } from "../surface/sharedEditor.ts"
import { EditorPopup } from "./EditorPopup.tsx"
import { hideMoreTypes } from "./objectSuggestions.ts"
import { SlashIcon } from "./SlashIcon.tsx"
import { slashHint } from "./slashItems.ts"
import { chooseSuggestion } from "./suggestions.ts"
import {
  type CaretAnchor,
  type SuggestItem,
  type SuggestItemOf,
  type SuggestKind,
  type SuggestMenu,
  suggestMenuState,
} from "./suggestState.ts"

// Rows

const AliasNote = ({ alias }: { readonly alias: string | undefined }) =>
  alias === undefined ? null : (
    <span className="row-note max-w-1/2 truncate">
      {translate("formatToolbar.alias")} {alias}
    </span>
  )

const Label = ({ children }: { readonly children: ReactNode }) => (
  <span className="min-w-0 truncate">{children}</span>
)

const ObjectRow = ({ objectId, title, objectClassId, alias }: SuggestItemOf<"object">) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  return (
    <>
      <ObjectIcon
        object={object}
        classId={objectClassId}
        className={classIconColor(objectClassId)}
      />
      <Label>
        <PathTitle title={title} />
      </Label>
      <AliasNote alias={alias} />
    </>
  )
}

const NewObjectRow = ({ title, objectClassId, pick }: SuggestItemOf<"newObject">) => {
  const type = classLabel(objectClassId)
  if (!pick) {
    return (
      <>
        <Plus aria-hidden />
        <Label>{translate("objects.createNamed", { type, title })}</Label>
      </>
    )
  }
  return (
    <>
      <ClassIcon classId={objectClassId} className={classIconColor(objectClassId)} />
      <Label>{type}</Label>
    </>
  )
}

const MoreTypesRow = () => (
  <>
    <Plus aria-hidden />
    <Label>{translate("suggestPopup.createOther")}</Label>
    <ChevronRight aria-hidden className="ml-auto" />
  </>
)

const BlockRow = ({ text, objectTitle }: SuggestItemOf<"block">) => (
  <>
    <SlashIcon id="blockRef" />
    <span className="min-w-0">
      <span className="line-clamp-2">{text}</span>
      <span className="block truncate text-xs text-muted-foreground">{objectTitle}</span>
    </span>
  </>
)

const TagRow = ({ title, alias }: SuggestItemOf<"tag">) => (
  <>
    <Hash aria-hidden className="text-type-tag" />
    <Label>
      <PathTitle title={title} />
    </Label>
    <AliasNote alias={alias} />
  </>
)

const NewTagRow = ({ title }: SuggestItemOf<"newTag">) => (
  <>
    <Plus aria-hidden />
    <Label>{translate("suggestPopup.createTag", { name: title })}</Label>
  </>
)

const SlashRow = ({ item }: SuggestItemOf<"slash">) => {
  const hint = slashHint(item)
  return (
    <>
      <SlashIcon id={item.id} />
      <Label>{translate(item.labelKey)}</Label>
      {hint && <span className="row-note font-mono">{hint}</span>}
    </>
  )
}

const rows: { readonly [Kind in SuggestItem["kind"]]: ComponentType<SuggestItemOf<Kind>> } = {
  object: ObjectRow,
  newObject: NewObjectRow,
  moreTypes: MoreTypesRow,
  block: BlockRow,
  tag: TagRow,
  newTag: NewTagRow,
  slash: SlashRow,
}

interface RowProps {
  readonly item: SuggestItem
  readonly isHighlighted: boolean
}

const Row = ({ item, isHighlighted }: RowProps) => {
  const Content = rows[item.kind] as ComponentType<SuggestItem>
  const choose = () => {
    const { from } = suggestMenuState.getState()
    if (activeEditor) chooseSuggestion(activeEditor.view, from, item)
  }
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: The focus stays in the text.
    <div
      role="option"
      aria-selected={isHighlighted}
      className="menu-row not-aria-selected:hover:bg-accent/50"
      onMouseDown={event => event.button === 0 && flushSync(choose)}
    >
      <Content {...item} />
    </div>
  )
}

// Around the rows

const labels: Readonly<Record<SuggestKind, MessageKey>> = {
  object: "suggestPopup.chooseObject",
  tag: "suggestPopup.chooseTag",
  slash: "suggestPopup.slashMenu",
  block: "suggestPopup.searchBlocks",
}

const emptyText = ({ kind, query }: SuggestMenu): MessageKey => {
  if (kind === "object") return "suggestPopup.enterATitle"
  return normalizeSearchQuery(query) === null
    ? "suggestPopup.enterTextToSearchBlocks"
    : "searchDialog.noResults"
}

/** Which keys do what. */
const footerText = ({ kind, index, moreFor }: SuggestMenu): MessageKey | null => {
  if (hasCoarsePointerOnly()) return null
  if (kind === "tag") return index < 0 ? "suggestPopup.tagHintPick" : "suggestPopup.tagHint"
  return kind === "object" && moreFor === null ? "suggestPopup.cancelReference" : null
}

const BackRow = ({ title }: { readonly title: string }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: The left arrow key does the same.
  <div data-suggest-back="" className="menu-row text-muted-foreground" onMouseDown={hideMoreTypes}>
    <ArrowLeft aria-hidden />
    <Label>{translate("suggestPopup.createAs", { title })}</Label>
  </div>
)

// Placement

const shellBottom = (): number =>
  parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--shell-bottom")) || 0

/** On phones the keyboard covers a part of the window. */
export const placeSuggestPopup = (
  { x, top, y: bottom }: CaretAnchor,
  width: number,
): PopupPosition => {
  const viewTop = visualViewport?.offsetTop ?? 0
  const viewHeight = visualViewport?.height ?? innerHeight
  return placePopup(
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
        viewBottom: Math.min(viewTop + viewHeight, innerHeight - shellBottom()),
      },
    },
  )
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

export const SuggestList = () => {
  useLanguage()
  useViewportChanges()
  const menu = useStateStore(suggestMenuState, state => state)
  const { kind, items, index, moreFor } = menu
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" })
  }, [index, items])
  const width = Math.min(320, innerWidth - 16)
  const footer = footerText(menu)
  return (
    <EditorPopup
      role="listbox"
      aria-label={translate(labels[kind])}
      data-suggest=""
      focus="editor"
      keepFocus="always"
      className="flex flex-col"
      style={{ width, ...placeSuggestPopup(menu, width) }}
    >
      <div ref={list} className="min-h-0 overflow-y-auto overscroll-contain p-1.25">
        {moreFor !== null && <BackRow title={moreFor} />}
        {items.map((item, at) => (
          <Row key={at} item={item} isHighlighted={at === index} />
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
