/*
 * Draws a menu entry that opens further entries, either as a Radix sub-menu beside the menu or, at
 * phone width, as an indented group inside it. `MenuSub` holds the open state and picks the form;
 * on a phone it hands state and toggle down through a context. The trigger and the content read
 * that context, and null tells them to use the Radix parts, so both must be rendered inside a
 * `MenuSub`.
 */
import { ChevronRight } from "lucide-react"
import { DropdownMenu } from "radix-ui"
import { type ComponentProps, createContext, type ReactNode, use, useState } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { menuRowClass, menuSurface } from "./Menu.tsx"
import { keepPopupEvents } from "./popupEvents.ts"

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
  // A given `open` wins, even when it is false; only undefined falls back to the own state. A
  // caller that passes `open` must therefore update it in `onOpenChange`, or nothing moves.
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
        // Radix closes the whole menu after a select unless the event's default is prevented, and
        // the group would vanish with it.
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
  // The group is mounted anew at each opening, which is what makes the `showWhole` ref run and
  // scroll it into view. Being defined outside the component, that function keeps its identity, so
  // later renders don't scroll again.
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
