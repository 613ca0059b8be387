import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert, X } from "lucide-react"
import { useEffect } from "react"
import { type ExternalToast, Toaster as Sonner, toast as sonner } from "sonner"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { setToaster, type Toast, type Toaster as ToastPort } from "#shared/lib/toasts.ts"

/** Toasts that the application has closed itself, so that `onDismiss` isn't called for them. */
const withdrawn = new Set<string>()

/** Long enough to read what was done and to reach the "Undo" button. */
const durationWithAction = 8000

/** Sets every field, since a toast would inherit missing ones from an older toast with the same id. */
const sonnerOptions = (toast: Toast): ExternalToast => {
  const { action, onDismiss } = toast
  return {
    id: toast.id,
    description: toast.description,
    duration: toast.duration ?? (action && durationWithAction),
    closeButton: toast.closeButton,
    dismissible: toast.dismissible ?? true,
    position: toast.position,
    onDismiss: () => {
      if (!withdrawn.delete(toast.id)) onDismiss?.()
    },
    action: action && {
      label: action.label,
      onClick: event => {
        if (action.keepOpen) event.preventDefault()
        action.run()
      },
    },
  } as ExternalToast
}

const port: ToastPort = {
  show: toast => {
    withdrawn.delete(toast.id)
    const show = toast.kind === "plain" ? sonner.message : sonner[toast.kind]
    show(toast.text, sonnerOptions(toast))
  },
  dismiss: id => {
    withdrawn.add(id)
    sonner.dismiss(id)
  },
}

const icons = {
  info: <Info aria-hidden className="text-info" />,
  success: <CircleCheck aria-hidden className="text-callout-tip" />,
  warning: <TriangleAlert aria-hidden className="text-warning" />,
  error: <CircleAlert aria-hidden className="text-destructive" />,
  loading: <LoaderCircle aria-hidden className="animate-spin text-muted-foreground" />,
  close: <X aria-hidden className="size-3.5" />,
}

/** At least this high, and above the keyboard on the screen and the bar for selected rows. */
const aboveBars = (height: number): string =>
  `max(${height}px, var(--action-bar, 0px), var(--keyboard, 0px) - var(--pushed, 0px) + 12px)`

const button =
  "inline-flex h-7 flex-none items-center rounded-sm px-2.5 text-compact font-medium touch:min-h-11"

/** Shows the toasts of the whole application; stands once in the page. */
export const Toaster = () => {
  useLanguage()
  useEffect(() => {
    setToaster(port)
    return () => setToaster(null)
  }, [])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Sonner would give back the focus that a press took, and take it from what has been opened since.
    <div className="contents" onMouseDown={event => event.preventDefault()}>
      <Sonner
        // The colours come from our own variables in both schemes. Sonner's dark
        // ones would be added to them.
        theme="light"
        position="bottom-center"
        // Above dialogs, but below a menu that is opened while the toast still shows.
        style={{ fontFamily: "inherit", zIndex: 62 }}
        // Above the tools of both halves of the window, or the bar that a native shell draws there.
        offset={{ bottom: aboveBars(76) }}
        mobileOffset={{ bottom: aboveBars(96) }}
        icons={icons}
        containerAriaLabel={translate("common.notifications")}
        toastOptions={{
          unstyled: true,
          closeButtonAriaLabel: translate("common.close"),
          classNames: {
            // A dialog lets the pointer reach nothing else in the page.
            toast:
              "pointer-events-auto floating data-[front=false]:data-[expanded=false]:*:opacity-0 flex w-(--width) items-center gap-2.5 rounded-xl py-2.5 pr-2.5 pl-3.5 max-md:w-full",
            content: "min-w-0 flex-1",
            // Sonner puts the turning circle into the middle of what has a position.
            icon: "relative grid size-4 flex-none place-items-center",
            title: "font-medium [overflow-wrap:anywhere]",
            description: "text-compact text-muted-foreground",
            actionButton: `${button} order-1 bg-secondary text-secondary-foreground hover:bg-foreground/9`,
            closeButton:
              "order-2 grid size-7 flex-none place-items-center rounded-sm text-muted-foreground hover:bg-accent touch:size-11",
          },
        }}
      />
    </div>
  )
}
