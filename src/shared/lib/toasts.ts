/**
 * Short messages at the edge of the screen. Every layer may show them; the application's frame provides
 * the component that draws them.
 */
import { createListeners } from "./listeners.ts"

type ToastKind = "plain" | "info" | "success" | "warning" | "error" | "loading"

interface ToastOptions {
  /** A toast replaces an older one with the same id. */
  readonly id?: string
  readonly kind?: ToastKind
  readonly description?: string
  /** Milliseconds; `Infinity` keeps the toast until it is closed. */
  readonly duration?: number
  readonly closeButton?: boolean
  /** False if the user can't swipe the toast away or close it. */
  readonly dismissible?: boolean
  readonly position?: "bottom-center" | "bottom-right"
  readonly action?: {
    readonly label: string
    readonly run: () => void
    /** The toast stays open after a click. The action closes it itself. */
    readonly keepOpen?: boolean
  }
  /** Called when the user closes the toast. */
  readonly onDismiss?: () => void
}

export interface Toast extends ToastOptions {
  readonly id: string
  readonly kind: ToastKind
  readonly text: string
}

export interface Toaster {
  show(toast: Toast): void
  dismiss(id: string): void
}

let toaster: Toaster | null = null
let count = 0
/** Toasts that came before there was a toaster. */
const waiting = new Map<string, Toast>()
const whenWaiting = createListeners()

/** Calls back when a toast is shown and there is no toaster yet, so that it can be loaded. */
export const onToastWaiting = whenWaiting.add

export const isToastWaiting = (): boolean => waiting.size > 0

export const setToaster = (next: Toaster | null): void => {
  toaster = next
  if (!next) return
  const toasts = [...waiting.values()]
  waiting.clear()
  for (const toast of toasts) next.show(toast)
}

/** Shows a toast and returns its id, for `dismissToast`. */
export const showToast = (text: string, options: ToastOptions = {}): string => {
  const id = options.id ?? `toast-${++count}`
  const toast: Toast = { ...options, id, kind: options.kind ?? "plain", text }
  if (toaster) toaster.show(toast)
  else {
    waiting.set(id, toast)
    whenWaiting.tell()
  }
  return id
}

export const showErrorToast = (text: string, options: ToastOptions = {}): string =>
  showToast(text, { ...options, kind: "error" })

export const dismissToast = (id: string): void => {
  waiting.delete(id)
  toaster?.dismiss(id)
}
