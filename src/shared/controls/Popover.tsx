import { Popover as Radix } from "radix-ui"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { keepPopupEvents } from "./popupEvents.ts"
import { useFocusReturn } from "./useFocusReturn.tsx"

export const Popover = Radix.Root
export const PopoverTrigger = Radix.Trigger
export const PopoverAnchor = Radix.Anchor
export const PopoverClose = Radix.Close

interface PopoverContentProps extends ComponentProps<typeof Radix.Content> {
  /** Its name for screen readers. */
  label: string
}

export const PopoverContent = ({
  label,
  className,
  align = "start",
  sideOffset = 6,
  onCloseAutoFocus,
  children,
  ...props
}: PopoverContentProps) => {
  const focus = useFocusReturn(onCloseAutoFocus)
  return (
    <Radix.Portal>
      <Radix.Content
        data-slot="popover-content"
        aria-label={label}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames(
          "floating float-in max-h-(--radix-popover-content-available-height) w-72 overflow-y-auto p-3.5",
          className,
        )}
        onCloseAutoFocus={focus.onCloseAutoFocus}
        {...keepPopupEvents(props)}
      >
        {focus.memory}
        {children}
      </Radix.Content>
    </Radix.Portal>
  )
}
