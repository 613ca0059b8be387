/*
 * Draws a panel fixed to one edge of the window and an overlay behind it, both through a portal.
 * It keeps no open state: the Radix root around it decides when it is shown. A caller's two focus
 * handlers are taken out of the props and wrapped, because the remaining props are spread last and
 * could overwrite the wrapped ones.
 */
import * as Radix from "radix-ui/dialog"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { ClosedByBack } from "./closeByBack.ts"
import { overlayClass, stayForNotices } from "./Dialog.tsx"
import { focusIsBack } from "./focusPlace.ts"
import { skipButtonsAfterPress } from "./openingFocus.ts"
import { keepPopupEvents } from "./popupEvents.ts"

/**
 * Each `--from` offset points towards the panel's own edge: minus 24px for left, plus 24px for
 * right, and 24px down for bottom.
 */
const sides = {
  left: "inset-y-0 left-0 w-72 rounded-r-xl [--from-x:-24px]",
  right: "inset-y-0 right-0 w-80 rounded-l-xl [--from-x:24px]",
  bottom: "sheet-bottom inset-x-0 rounded-t-2xl [--from-y:24px]",
} as const

/**
 * `title` is left out because `label` is what becomes the hidden `Radix.Title`.
 */
interface SheetContentProps extends Omit<ComponentProps<typeof Radix.Content>, "title"> {
  side?: keyof typeof sides
  /** Its name for screen readers. */
  label: string
}

/** A dialog at an edge of the window. `Dialog` and its parts open and close it. */
export const SheetContent = ({
  side = "right",
  label,
  className,
  onOpenAutoFocus,
  onCloseAutoFocus,
  children,
  ...props
}: SheetContentProps) => (
  <Radix.Portal>
    <Radix.Overlay data-slot="dialog-overlay" className={overlayClass} {...keepPopupEvents({})} />
    <Radix.Content
      data-slot="dialog-content"
      aria-describedby={undefined}
      className={classNames(
        "sheet-in fixed z-50 flex max-w-[calc(100vw-44px)] flex-col overflow-y-auto bg-popover text-popover-foreground shadow-dialog outline-none data-[side=bottom]:max-w-none",
        sides[side],
        className,
      )}
      data-side={side}
      onOpenAutoFocus={skipButtonsAfterPress(onOpenAutoFocus)}
      onCloseAutoFocus={focusIsBack(onCloseAutoFocus)}
      onPointerDownOutside={stayForNotices}
      {...keepPopupEvents(props)}
    >
      <ClosedByBack />
      <Radix.Title className="sr-only">{label}</Radix.Title>
      {children}
    </Radix.Content>
  </Radix.Portal>
)
