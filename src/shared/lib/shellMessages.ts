import { appShellKind } from "./platform.ts"
import { type ReportData, reporter } from "./reporter.ts"

/** A message to the mobile shell around the page; it survives a round trip through JSON. */
export interface ShellMessage {
  readonly type: string
  readonly [field: string]: unknown
}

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
