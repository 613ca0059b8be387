/**
 * Short messages at the edge of the screen. Every layer may show one; the application puts the real
 * toaster behind these calls when it draws its frame.
 */
import { createListeners } from "./listeners.ts"

type ToastKind = "plain" | "info" | "success" | "warning" | "error" | "loading"

interface ToastOptions {
  /** A second toast with the same id takes the place of the first. */
  readonly id?: string
  readonly kind?: ToastKind
  readonly description?: string
  /** Milliseconds; `Infinity` keeps the toast until it is closed. */
  readonly duration?: number
  readonly closeButton?: boolean
  /** False: the user cannot swipe or close it away. */
  readonly dismissible?: boolean
  readonly position?: "bottom-center" | "bottom-right"
  readonly action?: {
    readonly label: string
    readonly run: () => void
    /** The toast stays after the click; the action closes it itself. */
    readonly keepOpen?: boolean
  }
  /** The user closed the toast. */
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
/** Shown before there was a toaster. */
const waiting = new Map<string, Toast>()
const whenWaiting = createListeners()

/** For whoever brings the toaster: calls back when a toast comes that has none to show it. */
export const onToastWaiting = whenWaiting.add

export const isToastWaiting = (): boolean => waiting.size > 0

export const setToaster = (next: Toaster | null): void => {
  toaster = next
  if (!next) return
  const toasts = [...waiting.values()]
  waiting.clear()
  for (const toast of toasts) next.show(toast)
}

/** Answers the id to dismiss the toast by. */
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
