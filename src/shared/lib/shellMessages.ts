/** The messages that the page sends to the mobile shell around it. */
import { appShellKind } from "./platform.ts"
import { type ReportData, reporter } from "./reporter.ts"

/** An entry of a menu that the shell draws itself. */
export interface NativeMenuItem {
  readonly title: string
  /** What the shell answers when the entry is chosen. Absent for an entry that only holds others. */
  readonly action?: string
  /** The name of a system symbol. */
  readonly symbol?: string
  /** The colour of the symbol. */
  readonly tint?: string
  readonly checked?: boolean
  readonly disabled?: boolean
  readonly destructive?: boolean
  /** The children are shown in the menu itself and not in a sub-menu. */
  readonly inline?: boolean
  readonly children?: readonly NativeMenuItem[]
}

/** The bar above the keyboard that formats the selected text. */
export interface NativeToolbarState {
  readonly open: boolean
  /** The names of the buttons that are pressed. */
  readonly active: readonly string[]
  /** The address of the selected link. */
  readonly link: string | null
  /** Whether the block can have another style. */
  readonly canKind: boolean
  readonly colorItems: readonly NativeMenuItem[]
  readonly kindItems: readonly NativeMenuItem[]
}

/** In pixels of the page's view. */
interface ShellRect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** The fields of each type of message. All of them can be written as JSON. */
interface MessageFields {
  /** Start-up has stopped at a gate, such as the sign-in. */
  gate: { readonly gate: string | undefined }
  /** Start-up goes on and opens the notes. */
  opening: object
  /** The shell may call the page from now on. */
  ready: object
  /** The user went to another place. */
  route: { readonly route: string }
  format: { readonly state: NativeToolbarState }
  /** Whether a block has the caret. */
  editing: { readonly on: boolean }
  shown: { readonly objectId: string }
  /** Lists that the shell has drawn may be outdated. */
  changed: object
  readingMode: { readonly on: boolean }
  /** Null means the device's own time zone. */
  timeZone: { readonly zone: string | null }
  sync: { readonly summary: object }
  /** The record as JSON. */
  diag: { readonly line: string }
  blockMenu: {
    readonly id: string
    readonly pane: string
    readonly objectId: string
    readonly rect: ShellRect
    readonly items: readonly NativeMenuItem[]
  }
  /** Asks for a short vibration after a long press. */
  haptic: object
  outdated: object
}

type ShellMessage = {
  [Type in keyof MessageFields]: { readonly type: Type } & MessageFields[Type]
}[keyof MessageFields]

interface MessagePort {
  postMessage(message: unknown): void
}

interface ShellGlobals {
  morviAndroid?: MessagePort
  webkit?: { messageHandlers?: { morviShell?: MessagePort } }
}

/** Sends a message to the mobile shell, if there is one. Never fails. */
export const postToShell = (message: ShellMessage): void => {
  const shells = globalThis as ShellGlobals
  try {
    if (appShellKind() === "android") shells.morviAndroid?.postMessage(JSON.stringify(message))
    else shells.webkit?.messageHandlers?.morviShell?.postMessage(message)
  } catch {}
}

/** Records a technical event, for error reports and for the shell's own log. */
export const diagLine = (kind: string, data: ReportData = {}): void => {
  reporter.breadcrumb("diag", kind, data)
  try {
    postToShell({ type: "diag", line: JSON.stringify({ t: Date.now(), kind, ...data }) })
  } catch {}
}
