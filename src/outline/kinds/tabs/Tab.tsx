/*
 * Renders one tab of a strip as a draggable button, with a menu and an icon picker that hang on
 * hidden triggers beside it. The name and icon are read from the outline store by id, while the
 * parent says whether the tab is open, renamed or dragged and hears of changes through the
 * callbacks. Renaming swaps the whole tab for a text field, which ends on blur and then hands
 * control back. The new name and icon are dispatched to the store from here.
 */
import { Link, Pencil, SmilePlus, Trash2 } from "lucide-react"
import { type DragEvent, type KeyboardEvent, useRef, useState } from "react"
import { copyNoteWebLink } from "#core/navigation/links/linkSharing.ts"
import { EmojiPopover } from "#editor/emoji/EmojiPopover.tsx"
import { contentPlainText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { Popover, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { tabClass } from "#shared/controls/Tabs.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"

interface TabProps {
  readonly id: string
  readonly isOpen: boolean
  readonly isOnly: boolean
  readonly isRenamed: boolean
  readonly isDragged: boolean
  /** Where a dragged tab would land. */
  readonly drop: "before" | "after" | undefined
  readonly onOpen: () => void
  readonly onRename: (on: boolean) => void
  readonly onRemove: () => void
  readonly onDragStart: (event: DragEvent) => void
  readonly onDragOver: (event: DragEvent) => void
  readonly onDragEnd: () => void
}

/** One name in the strip: a press opens the tab, and another one its menu. */
export const Tab = (props: TabProps) => {
  const { id, isOpen, isOnly, isRenamed, isDragged, drop, onOpen, onRename, onRemove } = props
  const { pane, objectId, tree } = useOutlineContext()
  const block = useOutlineStore(({ trees }) => trees.get(tree)?.blocks.get(id))
  // One value for both popups, so the menu and the icon picker can't be open together.
  const [popup, setPopup] = useState<"menu" | "icon" | null>(null)
  /** A press that closes the menu doesn't open it again. */
  const hadMenu = useRef(false)
  /** What was chosen in the menu. It takes the focus, which the menu gives back when it closes. */
  const chosen = useRef<(() => void) | null>(null)
  const title = block ? contentPlainText(block.content) : ""
  const icon = textOf(block?.props?.icon)

  // This return stands below the hooks, since React needs the same hooks on every render. The
  // component stays mounted meanwhile, so popup keeps its value.
  if (isRenamed) return <NameField id={id} title={title} onEnd={() => onRename(false)} />
  // Only stores the action, which onCloseAutoFocus runs later. If popup became "icon" at once, the
  // closing of the menu, which sets it to null, could undo that.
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
          // The clicks of a double press can have opened the menu. If popup stayed "menu", it
          // would show again once the name field is gone.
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
            // Cleared before the run, so that closing the menu later without a choice doesn't
            // repeat this one.
            chosen.current = null
            if (!run) return
            // Keeps the menu from moving the focus itself, which would take it from whatever run
            // opens.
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

const NameField = ({ id, title, onEnd }: NameFieldProps) => {
  const { pane } = useOutlineContext()
  /** A field that is taken away loses the focus, too. */
  const isGivenUp = useRef(false)
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    // Keys typed here must not reach React handlers of the elements around the field, not even
    // those of a composition.
    event.stopPropagation()
    // In an input method, Enter and Escape can confirm or cancel a composition, and the field has
    // to stay open then.
    if (isComposingKey(event.nativeEvent)) return
    // Set before blur(), which calls onBlur at once: a later flag would come after the name was
    // dispatched.
    if (event.key === "Escape") isGivenUp.current = true
    if (event.key === "Enter" || event.key === "Escape") event.currentTarget.blur()
  }
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: Whoever asked for it wants to write.
      autoFocus
      defaultValue={title}
      aria-label={translate("tabsBlock.rename")}
      className="tabs-name field"
      onFocus={({ currentTarget }) => currentTarget.select()}
      onKeyDown={handleKey}
      onBlur={({ currentTarget }) => {
        // Enter, Escape and a press elsewhere all end here, so the name is dispatched in one
        // place. After Escape only onEnd runs.
        if (!isGivenUp.current) {
          dispatch({ type: "renameTab", id, name: currentTarget.value }, undefined, pane)
        }
        onEnd()
      }}
    />
  )
}
