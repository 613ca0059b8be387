/** The rows of the lists that open at the caret: notes, blocks, tags, emoji and commands. */
import { ArrowLeft, ChevronRight, Hash, Plus } from "lucide-react"
import type { ComponentType, ReactNode } from "react"
import { flushSync } from "react-dom"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { RowHint, SlashIcon } from "./SlashIcon.tsx"
import { slashHint } from "./slashItems.ts"
import type { SuggestItem, SuggestItemOf } from "./suggestState.ts"

/**
 * Only undefined hides the label; an empty alias would still show the word before it.
 */
const AliasLabel = ({ alias }: { readonly alias: string | undefined }) =>
  alias === undefined ? null : (
    <span className="row-hint max-w-1/2 truncate">
      {translate("formatToolbar.alias")} {alias}
    </span>
  )

/**
 * In a flex row, `min-w-0` lets the text become narrower than its content. Without it a long title
 * would push the row wider instead of being cut off.
 */
const Label = ({ children }: { readonly children: ReactNode }) => (
  <span className="min-w-0 truncate">{children}</span>
)

/**
 * The title and class come with the item, so the row can be drawn even if the store doesn't hold
 * the note. The store adds only the object for the icon, and the row follows its changes.
 */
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
      <AliasLabel alias={alias} />
    </>
  )
}

/**
 * Without `pick` the row offers to create the note and names both type and title. With it the row
 * is one choice among types and shows just the type's icon and name.
 */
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

/**
 * The text of the block may take two lines, the title of its note one. Longer text is cut off.
 */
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
    <AliasLabel alias={alias} />
  </>
)

const NewTagRow = ({ title }: SuggestItemOf<"newTag">) => (
  <>
    <Plus aria-hidden />
    <Label>{translate("suggestPopup.createTag", { name: title })}</Label>
  </>
)

/**
 * The emoji is hidden from screen readers because the label beside it already names it.
 */
const EmojiRow = ({ emoji, label }: SuggestItemOf<"emoji">) => (
  <>
    <span aria-hidden className="grid w-5 flex-none place-items-center text-base">
      {emoji}
    </span>
    <Label>{label}</Label>
  </>
)

/**
 * Not every command has a hint; for an empty one `RowHint` adds nothing to the row.
 */
const SlashRow = ({ item }: SuggestItemOf<"slash">) => {
  const hint = slashHint(item)
  return (
    <>
      <SlashIcon id={item.id} />
      <Label>{translate(item.labelKey)}</Label>
      <RowHint hint={hint} />
    </>
  )
}

/**
 * Ties each kind of item to a component that takes exactly the props of that kind. A new kind
 * without a row here fails the type check.
 */
const rows: { readonly [Kind in SuggestItem["kind"]]: ComponentType<SuggestItemOf<Kind>> } = {
  object: ObjectRow,
  newObject: NewObjectRow,
  moreTypes: MoreTypesRow,
  block: BlockRow,
  tag: TagRow,
  newTag: NewTagRow,
  emoji: EmojiRow,
  slash: SlashRow,
}

interface SuggestRowProps {
  readonly id?: string
  readonly item: SuggestItem
  readonly isHighlighted: boolean
  /**
   * A disabled row stays visible and can still be highlighted, but a press on it chooses nothing.
   */
  readonly isDisabled?: boolean
  readonly onChoose: () => void
}

/**
 * The frame that all kinds of items share. It handles the highlight and the press, and leaves the
 * content to the component for the item's kind.
 */
export const SuggestRow = ({
  id,
  item,
  isHighlighted,
  isDisabled = false,
  onChoose,
}: SuggestRowProps) => {
  // TypeScript can't see that the component and the props belong to the same kind. The cast holds
  // because both come from the one `item`, so the lookup must keep using its `kind`.
  const Content = rows[item.kind] as ComponentType<SuggestItem>
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: The focus stays in the text.
    <div
      id={id}
      role="option"
      aria-selected={isHighlighted}
      aria-disabled={isDisabled || undefined}
      className="menu-row not-aria-selected:hover:bg-accent/50"
      onMouseDown={event => {
        // Keeps the focus and the selection in the text. This comes before the check of the
        // button, so a press with another button or on a disabled row doesn't take the focus
        // either.
        event.preventDefault()
        // Only the main button chooses. `flushSync` makes React apply the state changes of the
        // choice before this handler ends, so the page is already up to date when the browser goes
        // on with the press.
        if (event.button === 0 && !isDisabled) flushSync(onChoose)
      }}
    >
      <Content {...item} />
    </div>
  )
}

interface BackRowProps {
  readonly title: string
  readonly onBack: () => void
  /**
   * Lets the caller mark the row with data attributes, as the list does with `data-suggest-back`;
   * they are passed on to the element.
   */
  readonly [data: `data-${string}`]: string
}

/** The row that leads from the choice of a type back to the list of notes. */
export const BackRow = ({ title, onBack, ...data }: BackRowProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: The left arrow key does the same.
  <div
    {...data}
    className="menu-row text-muted-foreground"
    onMouseDown={event => {
      // As in `SuggestRow`, the press must not take the focus from the text, where the user goes
      // on typing.
      event.preventDefault()
      onBack()
    }}
  >
    <ArrowLeft aria-hidden />
    <Label>{translate("suggestPopup.createAs", { title })}</Label>
  </div>
)
