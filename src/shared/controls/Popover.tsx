import * as Radix from "radix-ui/popover"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { ClosedByBack } from "./closeByBack.ts"
import { focusIsBack } from "./focusPlace.ts"
import { skipButtonsAfterPress } from "./openingFocus.ts"
import { PressShield } from "./PressShield.tsx"
import { keepPopupEvents } from "./popupEvents.ts"
import { buttonMargin, useSideWithRoom, windowMargin } from "./useSideWithRoom.ts"

export const Popover = Radix.Root

/** The element at which the popover opens, if that isn't its trigger. */
export const PopoverAnchor = Radix.Anchor

export const PopoverTrigger = Radix.Trigger

interface PopoverContentProps extends ComponentProps<typeof Radix.Content> {
  /** Its name for screen readers. */
  label: string
  /**
   * The element that the popover is drawn in. In full screen it must lie inside the
   * element that fills the screen.
   */
  container?: HTMLElement | null | undefined
  /** Opens beside the button where only a part of it would show below or above that. */
  isWhole?: boolean
}

export const PopoverContent = ({
  label,
  container,
  className,
  align = "start",
  sideOffset = buttonMargin,
  onOpenAutoFocus,
  onCloseAutoFocus,
  isWhole = false,
  children,
  ...props
}: PopoverContentProps) => {
  const [side, findSide] = useSideWithRoom()
  return (
    <Radix.Portal container={container}>
      <Radix.Content
        {...(isWhole && { ref: findSide, ...(side && { side }) })}
        data-slot="popover-content"
        aria-label={label}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={windowMargin}
        className={classNames(
          "floating float-in max-h-(--radix-popover-content-available-height) w-72 outline-none max-w-(--radix-popover-content-available-width) overflow-y-auto p-3.5",
          className,
        )}
        onOpenAutoFocus={skipButtonsAfterPress(onOpenAutoFocus)}
        onCloseAutoFocus={focusIsBack(onCloseAutoFocus)}
        {...keepPopupEvents(props)}
      >
        <PressShield />
        <ClosedByBack />
        {children}
      </Radix.Content>
    </Radix.Portal>
  )
}
