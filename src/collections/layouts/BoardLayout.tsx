/** A board with a column for each group. Cards can be dragged to other columns. */
import { Ellipsis } from "lucide-react"
import { type DragEvent, memo, useLayoutEffect, useRef, useState } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { keepInnerPosition } from "#core/navigation/tabs/scrollPositions.ts"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { customProperties } from "#model/objects/classRegistry.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { selectedOptions } from "#model/objects/propertyValues.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuLabel, MenuTrigger } from "#shared/controls/Menu.tsx"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { useDropMark } from "#shared/controls/useDragReorder.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { CardChips } from "#shared/objectDisplay/LinkedObjects.tsx"
import { listScroller, useVirtualWindow } from "../lists/useVirtualWindow.ts"
import { groupWords, type ViewGroup } from "../views/viewGroups.ts"
import { GroupName, NewItemField } from "./GroupHeader.tsx"
import { CardTitle, OpenRightButton } from "./ObjectRows.tsx"
import "./layouts.css"

/**
 * During a drag the browser reveals the types of the data but not their content, so a column
 * recognises a card by this type.
 */
const cardType = "application/x-plenkos-card"
/**
 * Pixels from the top of one card to the top of the next. The virtual window reckons with it and
 * the rows are given it as their height, so the two can't drift apart: ten cards take 920.
 */
const cardPitch = 92

/**
 * The card that is dragged, on any board of the page. A card from another window is unknown
 * here, and can't be dropped.
 */
let draggedCard: ObjectRecord | null = null

/**
 * What the chips of a card need to know. It is handed down from the board through the columns
 * unchanged.
 */
interface CardLook {
  readonly columns: readonly string[]
  /** The property that isn't shown on the cards, since the column names its value. */
  readonly skip: string
  readonly titleOf: (id: string) => string
  readonly liveTag: (id: string) => boolean
}

interface BoardCardProps extends CardLook {
  readonly object: ObjectRecord
  readonly draggable: boolean
  readonly readOnly?: boolean
}

/**
 * Drawn again only when one of its props changes, which is why the column passes the parts of the
 * look one by one and not as a new object.
 */
export const BoardCard = memo(
  ({ object, draggable, readOnly = false, ...look }: BoardCardProps) => {
    const [isDragged, setDragged] = useState(false)
    const { id, properties } = object
    const start = (event: DragEvent) => {
      // Browsers let links be dragged by default, so a card that may not move has to stop the drag
      // itself.
      if (!draggable) {
        event.preventDefault()
        return
      }
      // Kept beside the transfer data because a column must judge the card while it hovers, when
      // that data can't be read yet.
      draggedCard = object
      event.dataTransfer.effectAllowed = "move"
      event.dataTransfer.setData(cardType, id)
      setDragged(true)
    }
    // Also runs when a drag is given up or ends outside the columns, so no card is left over for a
    // later drag.
    const end = () => {
      draggedCard = null
      setDragged(false)
    }
    return (
      <div className={classNames("group/row relative h-21", isDragged && "opacity-40")}>
        <ObjectLink
          objectId={id}
          data-board-card={id}
          draggable={draggable}
          onDragStart={start}
          onDragEnd={end}
          className="board-card"
        >
          <CardTitle object={object} readOnly={readOnly} isTall={!properties.description} />
          {properties.description && (
            <span className="h-5 flex-none truncate text-xs/5 text-muted-foreground">
              {properties.description}
            </span>
          )}
          <CardChips object={object} {...look} />
        </ObjectLink>
        {!readOnly && (
          <OpenRightButton
            object={object}
            className="absolute top-1.5 right-1.5 touch:-top-1 touch:right-0"
          />
        )}
      </div>
    )
  },
)

interface CardMenuProps {
  readonly object: ObjectRecord
  /**
   * A function, so that the possible columns are worked out only while the menu is open and not
   * for each card that is drawn.
   */
  readonly places: () => readonly ViewGroup[]
  readonly onMove: (key: string) => void
}

/** Moves a card by a menu, for phones and without a mouse. */
const CardMenu = ({ object, places, onMove }: CardMenuProps) => {
  const [isOpen, setOpen] = useState(false)
  return (
    <Menu open={isOpen} onOpenChange={setOpen}>
      <MenuTrigger asChild>
        <IconButton
          size="sm"
          label={translate("batchTrash.rowActions", { title: object.title })}
          className="row-action absolute! top-13 right-1.5 aria-expanded:opacity-100! touch:top-11 touch:right-0"
        >
          <Ellipsis aria-hidden className="size-3.5" />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuLabel>{translate("blockMenu.moveToPart")}</MenuLabel>
        {isOpen &&
          places().map(group => (
            <MenuItem key={group.key} onSelect={() => onMove(group.key)}>
              <GroupName group={group} />
            </MenuItem>
          ))}
      </MenuContent>
    </Menu>
  )
}

interface BoardProps extends CardLook {
  /** Names the board, to whose cards one comes back. */
  readonly place: string
  readonly draggable: boolean
  readonly canDrag: (object: ObjectRecord) => boolean
  /**
   * Asked both for a drag over a column and for the entries of the card menu, so the two ways of
   * moving offer the same columns.
   */
  readonly canDrop: (object: ObjectRecord, key: string) => boolean
  readonly onDrop: (object: ObjectRecord, key: string) => void
  readonly canCreate: (group: ViewGroup) => boolean
  readonly onCreate: (group: ViewGroup, title: string) => Promise<TitleAnswer>
}

interface CardsProps {
  readonly group: ViewGroup
  readonly groups: readonly ViewGroup[]
  readonly board: BoardProps
}

/**
 * Draws only the cards near the visible part of the column. The empty blocks before and after them
 * stand in for the rest, so that the scroll height stays that of the full list.
 */
const ColumnCards = ({ group: { objects }, groups, board }: CardsProps) => {
  const { ref, items, before, after } = useVirtualWindow({
    count: objects.length,
    sizeOf: () => cardPitch,
    // Rows are known by the id of their object and not by their index, which changes when cards
    // are moved.
    keyOf: index => objects[index]!.id,
    overscan: 6,
  })
  return (
    <div ref={ref}>
      <div aria-hidden style={{ height: before }} />
      {items.map(({ index }) => {
        const object = objects[index]
        if (!object) return null
        // The board as a whole must allow moves and so must this card. Without both, the card gets
        // neither the drag nor the menu.
        const isMovable = board.draggable && board.canDrag(object)
        return (
          <div
            key={object.id}
            data-row={object.id}
            className="group/row relative"
            style={{ height: cardPitch }}
          >
            <BoardCard
              object={object}
              draggable={isMovable}
              columns={board.columns}
              skip={board.skip}
              titleOf={board.titleOf}
              liveTag={board.liveTag}
            />
            {isMovable && (
              <CardMenu
                object={object}
                places={() => groups.filter(each => board.canDrop(object, each.key))}
                onMove={to => board.onDrop(object, to)}
              />
            )}
          </div>
        )
      })}
      <div aria-hidden style={{ height: after }} />
    </div>
  )
}

interface BoardColumnProps extends BoardProps {
  readonly group: ViewGroup
  readonly groups: readonly ViewGroup[]
  /**
   * Held by the board and not by the column, so opening the field in one column closes it in
   * another.
   */
  readonly adding: boolean
  readonly onAdding: (isOpen: boolean) => void
}

const BoardColumn = ({ group, groups, adding, onAdding, ...board }: BoardColumnProps) => {
  const { objects, key } = group
  const { isMarked, setMarked, onDragLeave } = useDropMark()
  const cards = useRef<HTMLDivElement>(null)
  // A new card is the last one.
  useLayoutEffect(() => {
    // Runs when the field opens and again whenever the number of cards changes while it is open,
    // so a card just added comes into view.
    if (adding) cards.current!.scrollTop = cards.current!.scrollHeight
  }, [adding, objects.length])
  // Board and column together name the position, so columns don't share one: the column "none" of
  // the place "x" gives "board:x:none".
  const cardsPlace = `board:${board.place}:${key}`
  // What keepInnerPosition returns is handed to React as the cleanup of the effect, so the arrow
  // must keep returning it.
  useLayoutEffect(() => keepInnerPosition(cards.current!, cardsPlace, "scrollTop"), [cardsPlace])
  useLanguage()
  // Tested on hovering and once more on dropping. The type rules out other things that are
  // dragged, such as files or text; the null check must come before canDrop, which needs the
  // object.
  const accepts = ({ dataTransfer }: DragEvent) =>
    board.draggable &&
    dataTransfer.types.includes(cardType) &&
    draggedCard !== null &&
    board.canDrop(draggedCard, key)
  return (
    <section
      aria-label={groupWords(group)}
      data-board-column={key}
      // All columns are as tall as the tallest one, since a card is often dropped far
      // below the cards of a short one.
      className="flex-none"
      onDragOver={event => {
        if (!accepts(event)) return
        // By default an element refuses drops. Without this call the browser would never send the
        // drop event.
        event.preventDefault()
        event.dataTransfer.dropEffect = "move"
        setMarked(true)
      }}
      onDragLeave={onDragLeave}
      onDrop={event => {
        // The mark goes first, so it also vanishes when the drop is refused. After a drop no leave
        // event follows that would remove it.
        setMarked(false)
        if (!accepts(event)) return
        // Keeps the browser from treating the dropped link in its own way, such as by opening it.
        event.preventDefault()
        board.onDrop(draggedCard!, key)
        // Cleared only after onDrop has received the card.
        draggedCard = null
      }}
    >
      <div data-drop-target={isMarked ? "" : undefined} className="board-column">
        <h3 className="flex h-9 flex-none items-center gap-1.5 px-2.5 font-medium">
          <GroupName group={group} />
          <span className="text-xs font-normal text-muted-foreground tabular-nums">
            {formatNumber(objects.length)}
          </span>
        </h3>
        <div ref={cards} className="board-cards" {...listScroller}>
          <ColumnCards group={group} groups={groups} board={board} />
        </div>
        {board.canCreate(group) ? (
          <div className="p-1.5">
            <NewItemField
              wide
              group={group}
              active={adding}
              onStart={() => onAdding(true)}
              onDone={() => onAdding(false)}
              onCreate={board.onCreate}
            />
          </div>
        ) : (
          <div className="h-2" />
        )}
      </div>
    </section>
  )
}

/** How far the board has to be scrolled to show the first column with cards. */
const wayToCards = (board: Element, groups: readonly ViewGroup[]): number => {
  // The columns are the direct children of the board in the order of the groups, so an index
  // serves for both; another child before them would shift it. If no group has cards, the index is
  // -1 and the board is measured against itself, which gives 0.
  const filled = board.children[groups.findIndex(({ objects }) => objects.length)] ?? board
  const [column, frame] = [filled.getBoundingClientRect(), board.getBoundingClientRect()]
  // Positive to the right, negative to the left, 0 if the column is in view. With a frame from 0
  // to 1000, a column ending at 1300 gives 300. One from -200 to 80 isn't beyond the right edge,
  // so the second part applies and gives -200.
  return Math.max(0, column.right - frame.right) || Math.min(0, column.left - frame.left)
}

interface BoardLayoutProps extends BoardProps {
  readonly groups: readonly ViewGroup[]
  readonly search: string
}

export const BoardLayout = ({ groups, search, ...board }: BoardLayoutProps) => {
  // The key of the group whose field for a new card is open, or null. One value for the board
  // means that at most one field is open.
  const [adding, setAdding] = useState<string | null>(null)
  const columns = useRef<HTMLDivElement>(null)
  const { place } = board
  useLayoutEffect(() => markOverflow(columns.current), [])
  // Depends on the place alone, so cards that come or go later don't move the board under the
  // reader.
  useLayoutEffect(() => {
    const board = columns.current!
    // After an import, all cards may be in the last column.
    return keepInnerPosition(board, `board:${place}`, "scrollLeft", wayToCards(board, groups))
  }, [place])
  // Runs when the search text changes, not when the groups do. The way is measured from the
  // current position, so it is added to it. Emptying the search leaves the board where it is.
  useLayoutEffect(() => {
    if (search) columns.current!.scrollLeft += wayToCards(columns.current!, groups)
  }, [search])
  return (
    <div ref={columns} data-board="" className="fade-ends flex gap-2.5 overflow-x-auto pb-3">
      {groups.map(group => (
        <BoardColumn
          key={group.key}
          group={group}
          groups={groups}
          adding={adding === group.key}
          onAdding={isOpen => setAdding(isOpen ? group.key : null)}
          {...board}
        />
      ))}
    </div>
  )
}

// Says which cards of a board can be moved, and what a move changes

type Properties = readonly PropertyDefinition[]

/**
 * A card stands in one column, so the property must hold a single value. It must also be of a kind
 * made for boards and not be locked; otherwise the answer is undefined and no card can be moved.
 */
const movableProperty = (field: string, properties: Properties): PropertyDefinition | undefined =>
  properties.find(
    ({ id, kind, multiple, locked }) =>
      id === field && kindInfo(kind).board && !multiple && !locked,
  )

/**
 * Judges the field only. Whether a certain card has the property is tested when the change is
 * made.
 */
export const canDragCard = (field: string, properties: Properties): boolean =>
  movableProperty(field, properties) !== undefined

/**
 * The change of properties when a card is dropped. Null if nothing changes. The column
 * `none` clears the property.
 */
export const cardMoveChange = (
  object: ObjectRecord,
  field: string,
  key: string,
  properties: Properties,
): ObjectProperties | null => {
  const property = movableProperty(field, properties)
  // The class of the card must have the property too, as a board can mix classes. For a class
  // without custom properties the test holds at once, and nothing changes.
  if (!property || customProperties(object.objectClassId).every(({ id }) => id !== field)) {
    return null
  }
  const isClear = key === "none"
  // Apart from "none", a key must be the id of one of the options, so no value is stored that the
  // property doesn't know.
  if (!isClear && !property.options?.some(({ id }) => id === key)) return null
  // A card without a chosen option counts as standing in "none", so dropping it there again is no
  // change.
  const current = selectedOptions(object.properties, property)[0]?.id ?? "none"
  // The value is a list even for a single choice. Moving from "a" to "b" in the field "f" gives f
  // with ["b"], moving to "none" gives f with an empty list, and dropping on "a" gives null.
  return current === key ? null : { [field]: isClear ? [] : [key] }
}
