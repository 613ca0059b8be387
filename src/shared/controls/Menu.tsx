import { Check, ChevronRight } from "lucide-react"
import * as DropdownMenu from "radix-ui/dropdown-menu"
import * as Slot from "radix-ui/slot"
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  use,
  useLayoutEffect,
  useState,
} from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { PressShield } from "./PressShield.tsx"
import { keepPopupEvents } from "./popupEvents.ts"
import { keepCaretOnPress, useFocusReturn } from "./useFocusReturn.tsx"

/** Above all other popups, from which some of them open. */
const menuSurface = "floating float-in z-63 min-w-44 overflow-y-auto p-[5px]"

/**
 * Not modal in Radix's sense, which hides the whole page from screen readers and locks its scroll
 * bar; the shield below the content keeps presses away from the page instead.
 */
export const Menu = (props: ComponentProps<typeof DropdownMenu.Root>) => (
  <DropdownMenu.Root modal={false} {...props} />
)

export const MenuTrigger = (props: ComponentProps<typeof DropdownMenu.Trigger>) => (
  <DropdownMenu.Trigger onMouseDown={keepCaretOnPress} {...props} />
)

export const MenuRadioGroup = DropdownMenu.RadioGroup

interface MenuContentProps extends ComponentProps<typeof DropdownMenu.Content> {
  /** Off where the page should feel the press of a mouse that closes the menu. */
  backdrop?: boolean
  /** Off where a press on the button must not leave the focus on it. */
  returnsToButton?: boolean
}

export const MenuContent = ({
  className,
  align = "start",
  sideOffset = 6,
  onCloseAutoFocus,
  backdrop = true,
  returnsToButton = true,
  children,
  ...props
}: MenuContentProps) => {
  const focus = useFocusReturn(onCloseAutoFocus, returnsToButton)
  return (
    <DropdownMenu.Portal>
      <DropdownMenu.Content
        data-slot="dropdown-menu-content"
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        loop
        className={classNames(
          menuSurface,
          "max-h-(--radix-dropdown-menu-content-available-height)",
          className,
        )}
        onCloseAutoFocus={focus.onCloseAutoFocus}
        {...keepPopupEvents(props)}
      >
        <PressShield mouse={backdrop} />
        {focus.memory}
        {children}
      </DropdownMenu.Content>
    </DropdownMenu.Portal>
  )
}

interface RowProps {
  /** A key, or whatever else is worth knowing, at the end of the row. */
  note?: ReactNode
  /** Keeps rows without an icon in line with rows that have one. */
  inset?: boolean
}

const menuRowClass = (inset: boolean | undefined, className: string | undefined) =>
  classNames("menu-row", inset && "pl-[35px]", className)

const RowNote = ({ children }: { children: ReactNode }) =>
  children == null ? null : <span className="row-note">{children}</span>

export const MenuItem = ({
  note,
  inset,
  destructive,
  className,
  children,
  ...props
}: ComponentProps<typeof DropdownMenu.Item> & RowProps & { destructive?: boolean }) => (
  <DropdownMenu.Item
    data-slot="dropdown-menu-item"
    data-inset={inset || undefined}
    data-destructive={destructive || undefined}
    className={menuRowClass(inset, className)}
    {...props}
  >
    {/* With `asChild` the row is this child, a link for example. */}
    <Slot.Slottable>{children}</Slot.Slottable>
    <RowNote>{note}</RowNote>
  </DropdownMenu.Item>
)

/** Kept at the end of the row, so that texts stand in line whether chosen or not. */
const ChosenMark = () => (
  <span className="ml-auto grid size-4 flex-none place-items-center">
    <DropdownMenu.ItemIndicator>
      <Check aria-hidden />
    </DropdownMenu.ItemIndicator>
  </span>
)

export const MenuCheckboxItem = ({
  note,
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
    <RowNote>{note}</RowNote>
    <ChosenMark />
  </DropdownMenu.CheckboxItem>
)

export const MenuRadioItem = ({
  note,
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
    <RowNote>{note}</RowNote>
    <ChosenMark />
  </DropdownMenu.RadioItem>
)

export const MenuLabel = ({ className, ...props }: ComponentProps<typeof DropdownMenu.Label>) => (
  <DropdownMenu.Label className={classNames("menu-caption", className)} {...props} />
)

/** Of two in a row, where everything between them is left out, only the first shows. */
export const MenuSeparator = () => (
  <DropdownMenu.Separator className="mx-[9px] my-[5px] h-px bg-border [[role=separator]+&]:hidden" />
)

/** On a phone there is no room beside the menu: the sub-menu opens inside it. */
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
  const shared = {
    ...props,
    "data-inset": inset || undefined,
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

/** What has just opened may lie below the end of a menu that scrolls. */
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
        collisionPadding={8}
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
  /** What it belongs to reaches down from here: the menu opens below or above all of that. */
  readonly height?: number
}

/** Below or above the first of these groups that leaves room there, or else at the point itself. */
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

/** Lets the style sheet show what the open menu acts on. */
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

/** A menu that belongs to a place instead of a button. It takes the same items as any other. */
export const PointMenu = ({ at, onClose, ...content }: PointMenuProps) => {
  // The last place is kept, so that the menu does not jump while it fades.
  const [place, setPlace] = useState(at)
  if (at && at !== place) setPlace(at)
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
          aria-hidden
          tabIndex={-1}
          className="pointer-events-none fixed w-0"
          style={{ left: place?.x ?? 0, top: place?.y ?? 0, height: place?.height ?? 0 }}
        />
      </MenuTrigger>
      <MenuContent sideOffset={2} {...content} />
    </Menu>
  )
}
