import { Check } from "lucide-react"
import { DropdownMenu, Slot } from "radix-ui"
import type { ComponentProps, MouseEvent, ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { keepCaretOnPress } from "./keepFocus.ts"
import { keepPopupEvents } from "./popupEvents.ts"
import { useFocusReturn } from "./useFocusReturn.tsx"

/** Above the backdrop, also of one that opens while the menu before it is still fading out. */
export const menuSurface = "floating float-in z-63 min-w-44 overflow-y-auto p-[5px]"

/**
 * Not modal in Radix's sense, which hides the whole page from screen readers and locks its scroll
 * bar; the backdrop below the content keeps presses away from the page instead.
 */
export const Menu = (props: ComponentProps<typeof DropdownMenu.Root>) => (
  <DropdownMenu.Root modal={false} {...props} />
)

export const MenuTrigger = (props: ComponentProps<typeof DropdownMenu.Trigger>) => (
  <DropdownMenu.Trigger onMouseDown={keepCaretOnPress} {...props} />
)

export const MenuRadioGroup = DropdownMenu.RadioGroup

interface MenuContentProps extends ComponentProps<typeof DropdownMenu.Content> {
  /** Off where the page should feel the press that closes the menu. */
  backdrop?: boolean
}

export const MenuContent = ({
  className,
  align = "start",
  sideOffset = 6,
  onCloseAutoFocus,
  backdrop = true,
  children,
  ...props
}: MenuContentProps) => {
  const focus = useFocusReturn(onCloseAutoFocus)
  return (
    <>
      {backdrop && (
        <DropdownMenu.Portal>
          <div
            className="fixed inset-0 z-50"
            {...keepPopupEvents({ onContextMenu: (event: MouseEvent) => event.preventDefault() })}
          />
        </DropdownMenu.Portal>
      )}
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
          {focus.memory}
          {children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </>
  )
}

interface RowProps {
  /** A key, or whatever else is worth knowing, at the end of the row. */
  note?: ReactNode
  /** Keeps rows without an icon in line with rows that have one. */
  inset?: boolean
}

export const menuRowClass = (inset: boolean | undefined, className: string | undefined) =>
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
