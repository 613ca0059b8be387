import { Popover as Radix } from "radix-ui"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { type PopupState, TriggerStandIn } from "./lentTrigger.tsx"
import { keepPopupEvents } from "./popupEvents.ts"
import { useFocusReturn } from "./useFocusReturn.tsx"

export interface PopoverContentProps extends ComponentProps<typeof Radix.Content> {
  /** Its name for screen readers. */
  label: string
  /** Where it is drawn; only what lies inside an element in full screen can be seen there. */
  container?: HTMLElement | null | undefined
}

const Content = ({
  label,
  container,
  className,
  align = "start",
  sideOffset = 6,
  onCloseAutoFocus,
  children,
  ...props
}: PopoverContentProps) => {
  // `onCloseAutoFocus` is taken out of `props` and goes through this hook, so the spread below
  // can't put the caller's bare handler in place of the hook's. The hook's two results belong
  // together: the handler goes on the content, and `memory` has to be rendered inside it.
  const focus = useFocusReturn(onCloseAutoFocus)
  return (
    <Radix.Portal container={container}>
      <Radix.Content
        data-slot="popover-content"
        aria-label={label}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames(
          "floating float-in max-h-(--radix-popover-content-available-height) w-72 max-w-(--radix-popover-content-available-width) overflow-y-auto p-3.5",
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

/** Loaded after the first note; `Popover.tsx` brings it in. */
export const PopoverLayer = ({
  popup,
  ...content
}: PopoverContentProps & { readonly popup: PopupState }) => (
  <Radix.Root open={popup.isOpen} onOpenChange={popup.setOpen}>
    <Radix.Trigger asChild>
      <TriggerStandIn loan={popup.trigger.loan} />
    </Radix.Trigger>
    <Content {...content} />
  </Radix.Root>
)
