/*
 * Shows a block whose children are tabs: a strip with their names and, under it, a nested pane
 * scoped to the open one. The tabs and their contents live in the outline store, while the tab
 * last chosen lives in a store of its own, keyed by the block. The strip changes both, and the
 * block renders again from them. Switching tabs has a fixed order: note whether the caret is
 * inside, render the new tab, then place the caret there. Renaming replaces a tab with a text
 * field, from which Enter leads on into the contents of the tab.
 */
import { Link, Pencil, Plus, SmilePlus, Trash2 } from "lucide-react"
import { type DragEvent, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { copyNoteWebLink } from "#core/navigation/links/linkSharing.ts"
import { EmojiPopover } from "#editor/emoji/EmojiPopover.tsx"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { parseTreeKey } from "#model/blocks/block.ts"
import { childrenOf, hasChildren } from "#model/blocks/treeReading.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { tabPaneKey } from "#model/store/outlineState.ts"
import { dispatch, dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { Popover, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { tabClass } from "#shared/controls/Tabs.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { deleteWithNotice } from "../../commands/undoNotice.ts"
import { activeTabStore, openTabOf, setActiveTab } from "../../state/activeTabs.ts"
import { NestedPane } from "../../state/nestedPanePort.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"
import type { RowContext } from "../rowKind.ts"
import "./tabs.css"

/**
 * A shared constant, so that the selector below returns the same array on each run without a tree.
 * A new [] would differ from the previous one by reference each time.
 */
const noTabs: readonly string[] = []

/** Named tabs, one of which shows its blocks. */
export const TabsBlock = ({ id }: RowContext) => {
  const { pane, objectId, tree: key } = useOutlineContext()
  const tabs = useOutlineStore(({ trees }) => {
    const tree = trees.get(key)
    return tree ? childrenOf(tree, id) : noTabs
  })
  const last = useStateStore(activeTabStore, ({ active }) => active.get(id))
  // The choice is held apart from the tree, so it is matched with the tabs that exist now.
  const open = openTabOf(tabs, last)
  // Selects a boolean and not the tree, so the result changes only when the open tab gets its
  // first block or loses its last. It stands above the early return because hooks must run on
  // every render.
  const isEmpty = useOutlineStore(({ trees }) => {
    const tree = trees.get(key)
    return Boolean(tree && open && !hasChildren(tree, open))
  })
  if (!open) {
    return <p className="tabs-block text-muted-foreground">{translate("tabsBlock.noTabs")}</p>
  }
  // The contents get a pane key made from the outer pane and this block. The same key has to be
  // used wherever the caret is set in a tab, as writeInTab does.
  const inside = tabPaneKey(pane, id)
  return (
    <div className="tabs-block">
      <TabStrip id={id} tabs={tabs} open={open} />
      <div role="tabpanel" data-tab-content={open}>
        <NestedPane
          pane={inside}
          objectId={objectId}
          scope={open}
          part={parseTreeKey(key).part}
          nested
        />
        {isEmpty && (
          <Button
            look="quiet"
            size="sm"
            className="text-muted-foreground"
            onClick={() =>
              flushSync(() => dispatchAndFocus({ type: "fillTab", id: open }, null, inside))
            }
          >
            {translate("tabsBlock.emptyTab")}
          </Button>
        )}
      </div>
    </div>
  )
}

// The strip with the names

/** The data type of a tab that is dragged to another place in its strip. */
const TAB_DRAG_TYPE = "application/x-morvi-tab"

/** The index at which a tab is dropped when the pointer is over the tab with this index. */
export const dropIndexAt = (
  x: number,
  { left, width }: Pick<DOMRect, "left" | "width">,
  index: number,
): number => (x < left + width / 2 ? index : index + 1)

/** The index that the dragged tab gets, considering that it first leaves its old place. */
export const indexAfterDrop = (dropIndex: number, draggedFrom: number): number =>
  dropIndex > draggedFrom ? dropIndex - 1 : dropIndex

interface TabStripProps {
  /** The id of the block that holds the tabs. */
  readonly id: string
  /**
   * Ids in the order of the strip; a position in this array is the index that moveTabTo gets.
   */
  readonly tabs: readonly string[]
  readonly open: string
}

/**
 * Puts the caret into a tab: at the end of its first line if there is one, otherwise by way of
 * fillTab, the action behind the button of an empty tab. It reads the store directly, so it sees
 * changes made since the last render.
 */
const writeInTab = (id: string, pane: string, key: string): void => {
  const tree = outlineStore.getState().trees.get(key)
  const tabs = tree?.blocks.get(id)?.parentId
  // The tab's parent is the block that holds the strip, and its id is needed for the pane key. If
  // the tree or the tab is gone, nothing happens.
  if (!tabs) return
  const inside = tabPaneKey(pane, tabs)
  const line = firstLineOf(tree, id)
  if (line) setEditing({ id: line, pane: inside, caret: { unscrolled: "end" } })
  else dispatchAndFocus({ type: "fillTab", id }, null, inside)
}

const TabStrip = ({ id, tabs, open }: TabStripProps) => {
  const { pane, tree: key } = useOutlineContext()
  const [renamed, setRenamed] = useState<string | null>(null)
  // Set only by a drag that began in this strip. While it is null, the drag handlers ignore the
  // event, so text or a tab from another strip isn't accepted here.
  const [dragged, setDragged] = useState<string | null>(null)
  // A gap between tabs, not a tab: 0 is before the first and tabs.length after the last. With
  // three tabs, 3 shows as "after" on the tab at index 2, since no fourth tab could show "before".
  const [dropIndex, setDropIndex] = useState<number | null>(null)

  const add = () => {
    // The number comes from the count and not from the names: with two tabs, the new one gets 3,
    // whatever the others are called.
    const name = translate("tabsBlock.newTab", { v0: tabs.length + 1 })
    // The new tab has to be rendered as open, with its name field, before this handler returns, so
    // that the field can take the focus within the press.
    flushSync(() => {
      const { changed, tree } = dispatch({ type: "addTab", tabsId: id, name }, undefined, pane)
      // Relies on addTab appending: the last child in the returned tree is the new tab. If nothing
      // changed, neither the open tab nor the renamed one is touched.
      const added = changed && childrenOf(tree, id).at(-1)
      if (!added) return
      setActiveTab(id, added)
      setRenamed(added)
    })
  }

  /** The caret goes along only if it stands in the tab that is hidden by this. */
  const show = (tab: string, change = () => {}) => {
    // Read before the switch, because rendering the other tab can end the editing. The test is for
    // a part of the key, so a longer pane key that contains this one counts as well.
    const isWriting = outlineStore.getState().editing?.pane.includes(tabPaneKey(pane, id))
    // The switch and the change are rendered together, and before the caret moves: writeInTab
    // needs the pane of the new tab on the page.
    flushSync(() => {
      setActiveTab(id, tab)
      change()
    })
    if (isWriting) writeInTab(tab, pane, key)
  }

  /** Only the open tab has a menu, in which the last one can't be deleted. */
  const remove = (tab: string) => {
    const at = tabs.indexOf(tab)
    // The tab on the right takes over, or the one on the left at the end: of a, b and c, removing
    // b opens c, and removing c opens b. The assertion holds as long as there are two tabs, which
    // the disabled menu item sees to.
    const next = tabs[at + 1] ?? tabs[at - 1]!
    show(next, () => deleteWithNotice({ type: "removeTab", id: tab }, pane))
  }

  const endDrag = () => {
    setDragged(null)
    setDropIndex(null)
  }
  const dragOver = (event: DragEvent, index: number) => {
    if (!dragged) return
    // Without this the browser wouldn't allow a drop here. The list does the same for the space
    // between and beside the tabs.
    event.preventDefault()
    setDropIndex(dropIndexAt(event.clientX, event.currentTarget.getBoundingClientRect(), index))
  }
  const drop = (event: DragEvent) => {
    if (!dragged) return
    event.preventDefault()
    if (dropIndex !== null) {
      // The gap was counted with the dragged tab still in its place. Moving the first of three
      // tabs to gap 3 gives index 2; gaps 0 and 1 both give 0, its old index.
      const to = indexAfterDrop(dropIndex, tabs.indexOf(dragged))
      // Until one is chosen, the first tab is open, whichever that is.
      setActiveTab(id, open)
      dispatch({ type: "moveTabTo", id: dragged, to }, undefined, pane)
    }
    // Runs even without a landing place, so that no tab stays faded. The dragend event calls it as
    // well, which covers a drag that ends outside the strip.
    endDrag()
  }

  return (
    <div className="tabs-strip">
      <div
        role="tablist"
        aria-label={translate("tabsBlock.tabs")}
        className="tabs-list"
        onDragLeave={({ relatedTarget, currentTarget }) => {
          // Going from one tab to the next also fires this event, with a relatedTarget inside the
          // list. Only a pointer that leaves the list clears the mark.
          if (!currentTarget.contains(relatedTarget as Node | null)) setDropIndex(null)
        }}
        onDragOver={event => dragged && event.preventDefault()}
        onDrop={drop}
      >
        {tabs.map((tab, index) => (
          <Tab
            key={tab}
            id={tab}
            isOpen={tab === open}
            isOnly={tabs.length === 1}
            isRenamed={tab === renamed}
            isDragged={tab === dragged}
            drop={
              dropIndex === index && tab !== dragged
                ? "before"
                : dropIndex === tabs.length && index === tabs.length - 1
                  ? "after"
                  : undefined
            }
            onOpen={() => show(tab)}
            onRename={on => setRenamed(on ? tab : null)}
            onRemove={() => remove(tab)}
            onDragStart={({ dataTransfer }) => {
              dataTransfer.setData(TAB_DRAG_TYPE, tab)
              dataTransfer.effectAllowed = "move"
              setDragged(tab)
            }}
            onDragOver={event => dragOver(event, index)}
            onDragEnd={endDrag}
          />
        ))}
      </div>
      <IconButton size="sm" label={translate("tabsBlock.add")} onClick={add}>
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}

interface TabProps {
  readonly id: string
  readonly isOpen: boolean
  readonly isOnly: boolean
  readonly isRenamed: boolean
  readonly isDragged: boolean
  /** On which side of this tab the dragged one would land. */
  readonly drop: "before" | "after" | undefined
  readonly onOpen: () => void
  readonly onRename: (on: boolean) => void
  readonly onRemove: () => void
  readonly onDragStart: (event: DragEvent) => void
  readonly onDragOver: (event: DragEvent) => void
  readonly onDragEnd: () => void
}

/** One tab of the strip. A press opens it, and a second press opens its menu. */
const Tab = (props: TabProps) => {
  const { id, isOpen, isOnly, isRenamed, isDragged, drop, onOpen, onRename, onRemove } = props
  const { pane, objectId, tree } = useOutlineContext()
  const block = useOutlineStore(({ trees }) => trees.get(tree)?.blocks.get(id))
  // The menu and the icon picker share one state, so opening one closes the other.
  const [popup, setPopup] = useState<"menu" | "icon" | null>(null)
  /** Whether the menu was open when the press began: then the press only closes it. */
  const hadMenu = useRef(false)
  /** Runs after the menu has closed, which would otherwise take the focus back. */
  const chosen = useRef<(() => void) | null>(null)
  const title = block ? contentPlainText(block.content) : ""
  const icon = textOf(block?.props?.icon)

  // Has to come after the hooks, which React expects in the same number on every render. The tab
  // stays mounted behind the field and keeps its popup state.
  if (isRenamed) return <NameField id={id} title={title} onEnd={() => onRename(false)} />
  // Defers a menu action until onCloseAutoFocus. Done at once, setPopup("icon") could be
  // overwritten by the null that the closing menu sets.
  const afterMenu = (run: () => void) => () => {
    chosen.current = run
  }
  return (
    <div className="tabs-tab" data-drop={drop}>
      <button
        type="button"
        role="tab"
        aria-selected={isOpen}
        aria-haspopup={isOpen ? "menu" : undefined}
        data-tab={id}
        title={translate("tabsBlock.renameHint")}
        draggable
        className={classNames(tabClass, isDragged && "opacity-50")}
        onPointerDown={() => {
          hadMenu.current = popup === "menu"
        }}
        onClick={() => {
          if (!isOpen) onOpen()
          else if (!hadMenu.current) setPopup("menu")
        }}
        onDoubleClick={() => {
          // A double press also fires clicks, which can open the menu. Unless it is reset here,
          // the menu would come back when the name field closes.
          setPopup(null)
          onRename(true)
        }}
        onDragStart={props.onDragStart}
        onDragOver={props.onDragOver}
        onDragEnd={props.onDragEnd}
      >
        {icon && <span aria-hidden>{icon}</span>}
        <span className="truncate">{title || translate("tabsBlock.untitled")}</span>
      </button>
      <Menu open={popup === "menu"} onOpenChange={open => !open && setPopup(null)}>
        <MenuTrigger className="tabs-anchor" tabIndex={-1} aria-hidden />
        <MenuContent
          aria-label={translate("tabsBlock.tabMenu")}
          backdrop={false}
          onCloseAutoFocus={event => {
            const run = chosen.current
            // Emptied first, so that a choice runs once and a later closing without a choice finds
            // nothing to run.
            chosen.current = null
            if (!run) return
            // Only after a choice: otherwise the menu may give the focus back as usual.
            event.preventDefault()
            run()
          }}
        >
          <MenuItem onSelect={afterMenu(() => onRename(true))}>
            <Pencil aria-hidden />
            {translate("tabsBlock.rename")}
          </MenuItem>
          <MenuItem onSelect={afterMenu(() => setPopup("icon"))}>
            <SmilePlus aria-hidden />
            {translate("tabsBlock.editIcon")}
          </MenuItem>
          {objectId && (
            <MenuItem onSelect={() => void copyNoteWebLink(objectId, id)}>
              <Link aria-hidden />
              {translate("tabsBlock.copyLink")}
            </MenuItem>
          )}
          <MenuSeparator />
          <MenuItem destructive disabled={isOnly} onSelect={onRemove}>
            <Trash2 aria-hidden />
            {translate("tabsBlock.remove")}
          </MenuItem>
        </MenuContent>
      </Menu>
      <Popover open={popup === "icon"} onOpenChange={open => !open && setPopup(null)}>
        <PopoverTrigger className="tabs-anchor" tabIndex={-1} aria-hidden />
        <EmojiPopover
          title={translate("tabsBlock.editIcon")}
          remove={icon ? translate("tabsBlock.removeIcon") : null}
          random={false}
          onSelect={emoji => {
            // An undefined emoji becomes null, so the action carries an explicit value for a tab
            // without an icon.
            dispatch({ type: "setTabIcon", id, icon: emoji ?? null }, undefined, pane)
            setPopup(null)
          }}
        />
      </Popover>
    </div>
  )
}

interface NameFieldProps {
  readonly id: string
  readonly title: string
  readonly onEnd: () => void
}

/**
 * Takes the place of the tab while it is renamed. An empty name is allowed, and the tab then shows
 * the label for untitled ones. The tree key is the one from this render, so both the name and the
 * caret after Enter go to the tree that the tab belongs to.
 */
const NameField = ({ id, title, onEnd }: NameFieldProps) => {
  const { pane, tree: key } = useOutlineContext()
  return (
    <InlineTextField
      autoSelect
      allowEmpty
      label={translate("tabsBlock.rename")}
      value={title}
      className="tabs-name"
      inputClassName="field h-full"
      onCommit={name => {
        // The pane can show another note by now.
        dispatch({ type: "renameTab", id, name }, undefined, parseTreeKey(key))
        return true
      }}
      onEnter={() => writeInTab(id, pane, key)}
      onDone={onEnd}
    />
  )
}
