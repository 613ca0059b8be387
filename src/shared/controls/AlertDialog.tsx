/*
 * Puts Radix's alert dialog on the app's dialog surface, with a title, an optional description and
 * body, and a footer for the buttons. Radix holds the open state, and the two button wrappers
 * reach it through context, so they must stand inside an AlertDialog. They lend Radix's behaviour
 * to the app's Button, which works because Button passes on the props it receives.
 */
import * as Radix from "radix-ui/alert-dialog"
import type { ComponentProps, ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { Button, type ButtonProps } from "./Button.tsx"
import { ClosedByBack } from "./closeByBack.ts"
import { dialogActions, dialogSurface, overlayClass } from "./Dialog.tsx"
import { focusIsBack } from "./focusPlace.ts"
import { keepPopupEvents } from "./popupEvents.ts"

/**
 * Props that aren't listed here, such as open and onOpenChange, go to the Radix root. className
 * goes to the panel, not to the overlay behind it.
 */
interface AlertDialogProps extends ComponentProps<typeof Radix.Root> {
  title: ReactNode
  /**
   * Without it, aria-describedby is removed from the panel, which would otherwise point to an
   * element that doesn't exist.
   */
  description?: ReactNode
  /** More than a sentence: lists, choices. */
  body?: ReactNode
  className?: string
  /** An `AlertDialogCancel` and an `AlertDialogAction`. */
  children: ReactNode
}

/** Asks before something that cannot be taken back. A press beside it does not close it. */
export const AlertDialog = ({
  title,
  description,
  body,
  className,
  children,
  ...root
}: AlertDialogProps) => (
  <Radix.Root {...root}>
    <Radix.Portal>
      <Radix.Overlay
        data-slot="alert-dialog-overlay"
        className={overlayClass}
        {...keepPopupEvents({})}
      />
      <Radix.Content
        data-slot="alert-dialog-content"
        className={classNames(
          "fade-in dialog-center max-w-105 gap-2 overflow-y-auto rounded-xl pt-5",
          dialogSurface,
          className,
        )}
        {...(!description && { "aria-describedby": undefined })}
        onCloseAutoFocus={focusIsBack()}
        {...keepPopupEvents({})}
      >
        <ClosedByBack />
        <Radix.Title className="px-5 text-base/6 font-semibold">{title}</Radix.Title>
        {description && (
          <Radix.Description className="px-5 text-muted-foreground">
            {description}
          </Radix.Description>
        )}
        {body && <div className="px-5">{body}</div>}
        <footer className={classNames(dialogActions, "mt-3")}>{children}</footer>
      </Radix.Content>
    </Radix.Portal>
  </Radix.Root>
)

/**
 * Radix focuses this button when the dialog opens, so pressing Enter straight away cancels. Its
 * look stands before the spread, so a caller can choose another.
 */
export const AlertDialogCancel = (props: ButtonProps) => (
  <Radix.Cancel asChild>
    <Button look="secondary" {...props} />
  </Radix.Cancel>
)

/** Closes the dialog, unless its click handler prevents the default. */
export const AlertDialogAction = (props: ButtonProps) => (
  <Radix.Action asChild>
    <Button look="primary" {...props} />
  </Radix.Action>
)
