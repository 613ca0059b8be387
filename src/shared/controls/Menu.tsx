import { Check, ChevronRight } from "lucide-react"
import * as DropdownMenu from "radix-ui/dropdown-menu"
import * as Slot from "radix-ui/slot"
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  use,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { isPhoneWidth } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { ClosedByBack } from "./closeByBack.ts"
import { focusIsBack } from "./focusPlace.ts"
import { PressShield } from "./PressShield.tsx"
import { keepPopupEvents } from "./popupEvents.ts"
import { buttonMargin, useSideWithRoom, windowMargin } from "./useSideWithRoom.ts"

/** Above all other popups, since menus open from some of them. */
const menuSurface = "floating float-in z-63 min-w-44 overflow-y-auto p-[5px]"

/**
 * Not modal in Radix's sense, which would hide the page from screen readers and lock its scroll bar. A
 * `PressShield` keeps presses away from the page instead.
 */
export const Menu = (props: ComponentProps<typeof DropdownMenu.Root>) => (
  <DropdownMenu.Root modal={false} {...props} />
)

export const MenuTrigger = DropdownMenu.Trigger

export const MenuRadioGroup = DropdownMenu.RadioGroup

interface MenuContentProps extends ComponentProps<typeof DropdownMenu.Content> {
  /** False where the press that closes the menu should also reach the page. */
  backdrop?: boolean
}

export const MenuContent = ({
  className,
  align = "start",
  sideOffset = buttonMargin,
  onCloseAutoFocus,
  backdrop = true,
  children,
  ...props
}: MenuContentProps) => {
  const [side, findSide] = useSideWithRoom()
  return (
    <DropdownMenu.Portal>
      <DropdownMenu.Content
        ref={findSide}
        data-slot="dropdown-menu-content"
        {...(side && { side })}
        align={side ? "start" : align}
        sideOffset={sideOffset}
        collisionPadding={windowMargin}
        loop
        className={classNames(
          menuSurface,
          "max-h-(--radix-dropdown-menu-content-available-height)",
          className,
        )}
        onCloseAutoFocus={focusIsBack(onCloseAutoFocus)}
        {...keepPopupEvents(props)}
      >
        <PressShield mouse={backdrop} />
        <ClosedByBack />
        {children}
      </DropdownMenu.Content>
    </DropdownMenu.Portal>
  )
}

interface RowProps {
  /** A key or another short text at the end of the row. */
  hint?: ReactNode
  /** Leaves room for an icon, so that the text stands in line with that of other rows. */
  inset?: boolean
}

const menuRowClass = (inset: boolean | undefined, className: string | undefined) =>
  classNames("menu-row", inset && "pl-[35px]", className)

const RowHint = ({ children }: { children: ReactNode }) =>
  children == null ? null : <span className="row-hint">{children}</span>

export const MenuItem = ({
  hint,
  inset,
  destructive,
  className,
  children,
  ...props
}: ComponentProps<typeof DropdownMenu.Item> & RowProps & { destructive?: boolean }) => (
  <DropdownMenu.Item
    data-slot="dropdown-menu-item"
    data-destructive={destructive || undefined}
    className={menuRowClass(inset, className)}
    {...props}
  >
    {/* With `asChild` this child is the row itself, for example a link. */}
    <Slot.Slottable>{children}</Slot.Slottable>
    <RowHint>{hint}</RowHint>
  </DropdownMenu.Item>
)

/** At the end of the row, so that the texts of all rows stand in line. */
const ChosenMark = () => (
  <span className="ml-auto grid size-4 flex-none place-items-center">
    <DropdownMenu.ItemIndicator>
      <Check aria-hidden />
    </DropdownMenu.ItemIndicator>
  </span>
)

export const MenuCheckboxItem = ({
  hint,
  inset,
  className,
  children,
  ...props
}: ComponentProps<typeof DropdownMenu.CheckboxItem> & RowProps) => (
  <DropdownMenu.CheckboxItem
    data-slot="dropdown-menu-checkbox-item"
    className={menuRowClass(inset, className)}
    {...props}
  >
    {children}
    <RowHint>{hint}</RowHint>
    <ChosenMark />
  </DropdownMenu.CheckboxItem>
)

export const MenuRadioItem = ({
  hint,
  inset,
  className,
  children,
  ...props
}: ComponentProps<typeof DropdownMenu.RadioItem> & RowProps) => (
  <DropdownMenu.RadioItem
    data-slot="dropdown-menu-radio-item"
    className={menuRowClass(inset, className)}
    {...props}
  >
    {children}
    <RowHint>{hint}</RowHint>
    <ChosenMark />
  </DropdownMenu.RadioItem>
)

export const MenuLabel = ({ className, ...props }: ComponentProps<typeof DropdownMenu.Label>) => (
  <DropdownMenu.Label className={classNames("menu-caption", className)} {...props} />
)

/** If there is nothing between two separators, only the first one shows. */
export const MenuSeparator = () => (
  <DropdownMenu.Separator className="mx-[9px] my-[5px] h-px bg-border [[role=separator]+&]:hidden" />
)

/** On a phone a sub-menu opens inside the menu, since there is no room beside it. */
const PhoneSubMenu = createContext<{ open: boolean; toggle: () => void } | null>(null)

interface MenuSubProps {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

export const MenuSub = ({ open, defaultOpen = false, onOpenChange, children }: MenuSubProps) => {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const shown = open ?? ownOpen
  const change = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  const phone = useIsPhoneWidth()
  return phone ? (
    <PhoneSubMenu value={{ open: shown, toggle: () => change(!shown) }}>{children}</PhoneSubMenu>
  ) : (
    <DropdownMenu.Sub open={shown} onOpenChange={change}>
      {children}
    </DropdownMenu.Sub>
  )
}

interface MenuSubTriggerProps
  extends Pick<ComponentProps<"div">, "className" | "children" | "title"> {
  inset?: boolean
  disabled?: boolean
}

export const MenuSubTrigger = ({ inset, className, children, ...props }: MenuSubTriggerProps) => {
  const phone = use(PhoneSubMenu)
  const shared: Omit<MenuSubTriggerProps, "inset"> = {
    ...props,
    className: menuRowClass(inset, className),
  }
  const chevron = (
    <ChevronRight
      aria-hidden
      className={classNames("ml-auto transition-transform", phone?.open && "rotate-90")}
    />
  )
  if (!phone)
    return (
      <DropdownMenu.SubTrigger data-slot="dropdown-menu-sub-trigger" {...shared}>
        {children}
        {chevron}
      </DropdownMenu.SubTrigger>
    )
  return (
    <DropdownMenu.Item
      data-slot="dropdown-menu-sub-trigger"
      aria-expanded={phone.open}
      onSelect={event => {
        event.preventDefault()
        phone.toggle()
      }}
      {...shared}
    >
      {children}
      {chevron}
    </DropdownMenu.Item>
  )
}

/** Scrolls to a group that has just opened: it may lie below the visible part of the menu. */
const showWhole = (group: HTMLElement | null): void => group?.scrollIntoView({ block: "nearest" })

export const MenuSubContent = ({
  className,
  children,
}: Pick<ComponentProps<"div">, "className" | "children">) => {
  const phone = use(PhoneSubMenu)
  if (phone)
    return phone.open ? (
      <div role="group" className="pl-4" ref={showWhole}>
        {children}
      </div>
    ) : null
  return (
    <DropdownMenu.Portal>
      <DropdownMenu.SubContent
        data-slot="dropdown-menu-sub-content"
        sideOffset={4}
        alignOffset={-5}
        collisionPadding={windowMargin}
        loop
        className={classNames(
          menuSurface,
          "max-h-(--radix-dropdown-menu-content-available-height) min-w-24",
          className,
        )}
        {...keepPopupEvents({})}
      >
        {children}
      </DropdownMenu.SubContent>
    </DropdownMenu.Portal>
  )
}

export interface MenuPoint {
  readonly x: number
  readonly y: number
  /** The height of the row or text that the menu belongs to, from `y` down. The menu opens below or above. */
  readonly height?: number
}

/**
 * A place below or above the first group of elements that leaves enough room
 * there, else the point itself.
 */
export const menuPlaceBeside = (
  { x, y }: MenuPoint,
  ...groups: readonly (readonly Element[])[]
): MenuPoint => {
  for (const elements of groups) {
    const boxes = elements.map(element => element.getBoundingClientRect())
    const top = Math.min(...boxes.map(box => box.top))
    const bottom = Math.max(...boxes.map(box => box.bottom))
    if (Math.max(top, innerHeight - bottom) > innerHeight * 0.45) {
      return { x, y: top, height: bottom - top }
    }
  }
  return { x, y }
}

/** Marks the element on which the open menu acts, for the style sheet. */
export const useMenuMark = (element: Element | null | undefined): void =>
  useLayoutEffect(() => {
    element?.setAttribute("data-has-menu", "")
    return () => element?.removeAttribute("data-has-menu")
  }, [element])

interface PointMenuProps extends Omit<ComponentProps<typeof MenuContent>, "align"> {
  /** Where in the window the menu opens; null while it is closed. */
  at: MenuPoint | null
  onClose: () => void
}

/** The distance between a menu and the point or row that it belongs to. */
const pointMargin = 2

/** A menu that opens at a point instead of a button. It takes the same items as other menus. */
export const PointMenu = ({ at, onClose, ...content }: PointMenuProps) => {
  // The last place is kept, so that the menu doesn't jump while it fades out.
  const [place, setPlace] = useState(at)
  if (at && at !== place) setPlace(at)
  const point = useRef<HTMLSpanElement>(null)
  // A menu that is too high for the room below and above its row covers a part of the row, or its last
  // items would be hidden. This happens before Radix measures the point.
  const fitIntoWindow = useCallback((menu: HTMLElement | null) => {
    if (!menu || !point.current) return
    const { top, bottom } = point.current.getBoundingClientRect()
    const needed = menu.offsetHeight + pointMargin + windowMargin
    const below = innerHeight - bottom
    if (needed <= Math.max(top, below)) return
    const lowest = below > top ? innerHeight - needed : 0
    point.current.style.top = `${Math.max(lowest, windowMargin - pointMargin)}px`
    point.current.style.height = "0"
    // A phone has room beside it for the first words of the row.
    if (isPhoneWidth()) {
      point.current.style.left = `${innerWidth - menu.offsetWidth - windowMargin}px`
    }
  }, [])
  return (
    <Menu
      // Radix measures the anchor only when the menu opens.
      key={place ? `${place.x} ${place.y} ${place.height}` : ""}
      open={at !== null}
      onOpenChange={open => {
        if (!open) onClose()
      }}
    >
      <MenuTrigger asChild>
        <span
          ref={point}
          aria-hidden
          tabIndex={-1}
          className="pointer-events-none fixed w-0"
          style={{ left: place?.x ?? 0, top: place?.y ?? 0, height: place?.height ?? 0 }}
        />
      </MenuTrigger>
      <MenuContent ref={fitIntoWindow} sideOffset={pointMargin} {...content} />
    </Menu>
  )
}
