/** The context menu of a block. */
import { Fragment, useMemo } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import {
  MenuCheckboxItem,
  MenuItem,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  menuPlaceBeside,
  PointMenu,
  useMenuMark,
} from "#shared/controls/Menu.tsx"
import { rowElement } from "../selection/rowElements.ts"
import { affectedBlocks } from "../selection/selectedBlocks.ts"
import {
  type BlockMenuAnchor,
  type BlockMenuContext,
  blockMenuStore,
  buildBlockMenuContext,
} from "./menuContext.ts"
import {
  type BlockMenuChoice,
  type BlockMenuEntry,
  type BlockMenuEntryId,
  blockMenuEntry,
  blockMenuOrder,
} from "./menuEntries.tsx"

interface ChoiceProps {
  readonly choice: BlockMenuChoice
  readonly onSelect: () => void
}

const Choice = ({ choice, onSelect }: ChoiceProps) => {
  const { label, icon: Icon, hint, checked, disabled = false, marks } = choice
  const content = (
    <>
      {Icon && <Icon aria-hidden />}
      {label}
    </>
  )
  // Only a missing `checked` gives a plain item. False gives a checkbox item that is not ticked,
  // so a choice that can be ticked has to state false and not leave the field out.
  return checked === undefined ? (
    <MenuItem {...marks} disabled={disabled} hint={hint || undefined} onSelect={onSelect}>
      {content}
    </MenuItem>
  ) : (
    <MenuCheckboxItem
      {...marks}
      checked={checked}
      disabled={disabled}
      hint={hint || undefined}
      onSelect={onSelect}
    >
      {content}
    </MenuCheckboxItem>
  )
}

/**
 * A submenu for an entry with choices. They all call the one `run` of the entry and differ only in
 * the value passed. That value is also the React key, so it must be unique within the entry.
 */
const Choices = ({ entry, context }: { entry: BlockMenuEntry; context: BlockMenuContext }) => (
  <MenuSub>
    <MenuSubTrigger disabled={entry.disabled?.(context) ?? false} {...entry.marks}>
      <entry.icon aria-hidden />
      {entry.label(context)}
    </MenuSubTrigger>
    <MenuSubContent className={entry.width}>
      {entry.choices?.(context).map(choice => (
        <Choice
          key={choice.value}
          choice={choice}
          onSelect={() => entry.run(context, choice.value)}
        />
      ))}
    </MenuSubContent>
  </MenuSub>
)

interface BlockMenuItemProps {
  readonly id: BlockMenuEntryId
  readonly context: BlockMenuContext
}

/**
 * The first form that fits is drawn: nothing for a hidden entry, then the entry's own `Section`,
 * then a submenu, then a plain item. An entry with both a `Section` and choices is therefore drawn
 * by its `Section` alone, which receives the whole entry.
 */
const BlockMenuItem = ({ id, context }: BlockMenuItemProps) => {
  const entry = blockMenuEntry(id)
  // An entry without `show` is not hidden.
  if (entry.show && !entry.show(context)) return null
  if (entry.Section) return <entry.Section entry={entry} context={context} />
  if (entry.choices) return <Choices entry={entry} context={context} />
  // Only plain items get this far, so a note on an entry with a `Section` or choices is not drawn
  // here.
  const note = entry.note?.(context)
  return (
    <>
      <MenuItem
        {...entry.marks}
        destructive={entry.destructive ?? false}
        disabled={entry.disabled?.(context) ?? false}
        title={entry.title?.()}
        hint={entry.hint?.()}
        onSelect={() => entry.run(context, "")}
      >
        <entry.icon aria-hidden />
        {entry.label(context)}
      </MenuItem>
      {note && (
        <p role="note" className="px-[9px] pb-1.5 text-xs text-muted-foreground">
          {note}
        </p>
      )}
    </>
  )
}

/** Where the menu opens, and the row to mark while it is open. Selected rows are marked already. */
const surroundings = (anchor: BlockMenuAnchor) => {
  const { id, pane } = anchor
  const row = id && rowElement(pane, id)
  // Without an id, or when the row is not found in this pane, the menu opens at the anchor itself
  // and marks nothing.
  if (!row) return { place: anchor, marked: null }
  // A block whose row is not found adds an empty array, which `flatMap` drops, so the menu is
  // placed beside only those elements that exist.
  const blocks = affectedBlocks(pane, id).flatMap(
    each => rowElement(pane, each)?.parentElement ?? [],
  )
  return {
    place: menuPlaceBeside(anchor, blocks, [row]),
    marked: outlineStore.getState().selected.has(id) ? null : row.parentElement,
  }
}

/**
 * Clearing the id is enough to close the menu: without an id there is no context, and without a
 * context `PointMenu` gets null for its place.
 */
const close = () => blockMenuStore.setState({ id: null })

/** The page has one block menu, which `openBlockMenu` opens. */
export const BlockMenu = () => {
  useLanguage()
  const anchor = useStateStore(blockMenuStore, anchor => anchor)
  const { id, pane } = anchor
  // Computed again when the anchor changes, not on every render. The place and the mark therefore
  // stay as they were on opening, even if the selection changes under the open menu.
  const { place, marked } = useMemo(() => surroundings(anchor), [anchor])
  useMenuMark(marked)
  // Unlike the place above, this is built anew on each render, so the entries get the blocks that
  // are affected at that moment.
  const context = id && buildBlockMenuContext("web", pane, id, affectedBlocks(pane, id))
  // Each group takes its first entry as the key, so no two groups may begin with the same one. The
  // separator goes before a group, which leaves none at the top or the bottom.
  return (
    <PointMenu
      at={context ? place : null}
      onClose={close}
      className="w-52"
      aria-label={translate("blockMenu.blockMenu")}
      data-block-menu=""
    >
      {context &&
        blockMenuOrder.map((group, index) => (
          <Fragment key={group[0]}>
            {index > 0 && <MenuSeparator />}
            {group.map(entry => (
              <BlockMenuItem key={entry} id={entry} context={context} />
            ))}
          </Fragment>
        ))}
    </PointMenu>
  )
}
