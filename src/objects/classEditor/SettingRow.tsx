import type { ReactNode, SyntheticEvent } from "react"
import { labelled } from "#model/i18n/punctuation.ts"

interface SettingRowProps {
  readonly label: string
  readonly hint?: string
  readonly children: ReactNode
}

/** What is set on the left, the control on the right. */
export const SettingRow = ({ label, hint, children }: SettingRowProps) => (
  <div className="flex min-h-8 items-center justify-between gap-3">
    <span title={hint} className="text-muted-foreground">
      {label}
      {hint && <span className="sr-only">{labelled("", hint)}</span>}
    </span>
    {children}
  </div>
)

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** A dialog below keeps the page from scrolling, and would keep a list that floats over it, too. */
export const scrollsByItself = { onWheel: stop, onTouchMove: stop }
