/*
 * Gives Radix's dialog parts one look and one way to treat focus and outside presses. Radix's root
 * holds the open state or takes it from the caller. `DialogContent` puts overlay and surface into
 * a portal, then lays out a header, a scrolling body and a footer. With `plain` it draws only the
 * children, so `actions` and the close button are left out.
 */
import { X } from "lucide-react"
import * as Radix from "radix-ui/dialog"
import type { ComponentProps, ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ClosedByBack } from "./closeByBack.ts"
import { focusIsBack } from "./focusPlace.ts"
import { IconButton } from "./IconButton.tsx"
import { skipButtons } from "./openingFocus.ts"
import { keepPopupEvents } from "./popupEvents.ts"

/**
 * These are Radix's own parts. The other three find their dialog through React context, so they
 * must lie inside a `Dialog`.
 */
export const Dialog = Radix.Root
export const DialogTrigger = Radix.Trigger
export const DialogClose = Radix.Close
export const DialogTitle = Radix.Title

export const overlayClass = "fade-in fade-away fixed inset-0 z-50 bg-scrim"

/**
 * Sets no vertical place, which has to come from a class beside it. The width leaves 12px on each
 * side: 366px in a window of 390px. Overlay and surface share `z-50`, so the surface must come
 * later in the page to lie on top.
 */
export const dialogSurface =
  "fixed left-1/2 z-50 flex w-[calc(100vw-24px)] -translate-x-1/2 flex-col bg-popover text-popover-foreground shadow-dialog outline-none"

const places = {
  center: "dialog-center rounded-xl",
  /** Near the top, where its size may change while the user types. */
  top: "dialog-top rounded-2xl",
} as const

/**
 * Upper limits only: in a narrow window the width from `dialogSurface` is smaller and wins.
 */
const widths = { sm: "max-w-105", md: "max-w-140", lg: "max-w-200", xl: "max-w-240" } as const

/** Notices lie above dialogs. A press on one of them doesn't close the dialog. */
export const stayForNotices = (event: Event): void => {
  // Radix sends this event from the pressed element, so `closest` also finds the notice when the
  // press lands on something inside it.
  const { target } = event
  // Radix calls the handler first and closes the dialog only if the default wasn't prevented.
  if (target instanceof Element && target.closest("[data-sonner-toast]")) event.preventDefault()
}

/**
 * The `title` of the HTML element takes only text, so it is left out to let a title be any node.
 */
interface DialogContentProps extends Omit<ComponentProps<typeof Radix.Content>, "title"> {
  /** Dialogs without it draw a `DialogTitle` themselves. */
  title?: ReactNode
  /**
   * Unless `plain` is set, it is drawn inside the header and so needs a `title`.
   */
  description?: ReactNode
  /** Title and description are for screen readers only. */
  plain?: boolean
  place?: keyof typeof places
  width?: keyof typeof widths
  /** The buttons at its foot. */
  actions?: ReactNode
}

/**
 * Radix passes its click handler to `IconButton`, which hands it on to the real button. The
 * `pr-14` of the header keeps a long title clear of this corner.
 */
export const DialogCloseButton = () => (
  <Radix.Close asChild>
    <IconButton
      label={translate("common.close")}
      className="absolute top-3.5 right-3 touch:top-1.5 touch:right-1.5"
    >
      <X aria-hidden />
    </IconButton>
  </Radix.Close>
)

/**
 * The result of `keepPopupEvents(props)` is spread last, so a prop in it replaces one of the same
 * name above. Without a description, `aria-describedby` is explicitly undefined, or Radix would
 * point to an element that isn't there.
 */
export const DialogContent = ({
  title,
  description,
  plain = false,
  place = "center",
  width = "md",
  actions,
  className,
  onOpenAutoFocus,
  onCloseAutoFocus,
  children,
  ...props
}: DialogContentProps) => (
  <Radix.Portal>
    <Radix.Overlay data-slot="dialog-overlay" className={overlayClass} {...keepPopupEvents({})} />
    <Radix.Content
      data-slot="dialog-content"
      className={classNames(
        "fade-in overflow-hidden",
        dialogSurface,
        places[place],
        widths[width],
        className,
      )}
      {...(!description && { "aria-describedby": undefined })}
      onOpenAutoFocus={event => {
        onOpenAutoFocus?.(event)
        skipButtons(event)
      }}
      onCloseAutoFocus={focusIsBack(onCloseAutoFocus)}
      onPointerDownOutside={stayForNotices}
      {...keepPopupEvents(props)}
    >
      <ClosedByBack />
      {plain ? (
        <>
          {title && <Radix.Title className="sr-only">{title}</Radix.Title>}
          {description && <Radix.Description className="sr-only">{description}</Radix.Description>}
          {children}
        </>
      ) : (
        <>
          {title && (
            <header className="py-4.5 pr-14 pb-3 pl-5">
              <Radix.Title className="text-base/6 font-semibold">{title}</Radix.Title>
              {description && (
                <Radix.Description className="mt-1 text-muted-foreground">
                  {description}
                </Radix.Description>
              )}
            </header>
          )}
          <div className="min-h-0 flex-1 overflow-y-auto -mt-1 px-5 pt-1 pb-5">{children}</div>
          {actions && <footer className={dialogActions}>{actions}</footer>}
          {/* The close button comes last, so that the first field gets the focus. */}
          {title && <DialogCloseButton />}
        </>
      )}
    </Radix.Content>
  </Radix.Portal>
)

/** On a phone the buttons share the width. */
export const dialogActions = "flex justify-end gap-2 px-5 pb-5 max-md:[&>*]:flex-1 empty:hidden"
