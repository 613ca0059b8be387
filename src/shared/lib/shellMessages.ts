/** What the page tells the mobile shell around it. */
import { appShellKind } from "./platform.ts"
import { type ReportData, reporter } from "./reporter.ts"

/** An entry of a menu that a shell draws with the means of its system. */
export interface NativeMenuItem {
  readonly title: string
  /** What the shell answers with when it is chosen; absent for one that only holds others. */
  readonly action?: string
  /** The name of a system symbol. */
  readonly symbol?: string
  /** The colour of the symbol. */
  readonly tint?: string
  readonly checked?: boolean
  readonly disabled?: boolean
  readonly destructive?: boolean
  /** The children stand in the menu itself, not in one of their own. */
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

/** By type. Everything in them survives a round trip through JSON. */
interface MessageFields {
  /** The start-up has stopped, and says where. */
  gate: { readonly gate: string | undefined }
  /** The start-up goes on to the notes. */
  opening: object
  /** The shell may call from now on. */
  ready: object
  /** The user went to another place. */
  route: { readonly route: string }
  format: { readonly state: NativeToolbarState }
  /** A block has got the caret, or none has it any more. */
  editing: { readonly on: boolean }
  shown: { readonly objectId: string }
  /** Lists that the shell has drawn may be out of date. */
  changed: object
  readingMode: { readonly on: boolean }
  /** Null is the zone of the device. */
  timeZone: { readonly zone: string | null }
  sync: { readonly summary: object }
  /** A JSON text. */
  diag: { readonly line: string }
  blockMenu: {
    readonly id: string
    readonly pane: string
    readonly objectId: string
    readonly rect: ShellRect
    readonly items: readonly NativeMenuItem[]
  }
  /** A long press was felt. */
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

/** Never fails; without a mobile shell the message goes nowhere. */
export const postToShell = (message: ShellMessage): void => {
  const shells = globalThis as ShellGlobals
  try {
    if (appShellKind() === "android") shells.morviAndroid?.postMessage(JSON.stringify(message))
    else shells.webkit?.messageHandlers?.morviShell?.postMessage(message)
  } catch {}
}

/** A short record of what the machinery did, for error reports and for the shell's own log. */
export const diagLine = (kind: string, data: ReportData = {}): void => {
  reporter.breadcrumb("diag", kind, data)
  try {
    postToShell({ type: "diag", line: JSON.stringify({ t: Date.now(), kind, ...data }) })
  } catch {}
}
