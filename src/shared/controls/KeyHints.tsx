import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** A key or a combination, as text beside the thing that it does. */
export const KeyCap = ({ children, className }: { children: ReactNode; className?: string }) => (
  <kbd className={classNames("font-sans text-xs font-normal whitespace-nowrap", className)}>
    {children}
  </kbd>
)

/** What the keys of a dialog do, at its foot. Hidden on phones, which have no such keys. */
export const KeyHints = ({ children }: { readonly children: ReactNode }) => (
  <footer className="flex flex-wrap gap-x-4 gap-y-1 border-t border-border px-4 py-2.5 text-xs text-muted-foreground max-md:hidden touch:hidden">
    {children}
  </footer>
)

interface KeyHintProps {
  readonly keys: string
  readonly children: ReactNode
}

export const KeyHint = ({ keys, children }: KeyHintProps) => (
  <span className="flex items-center gap-1.5">
    <KeyCap>{keys}</KeyCap>
    {/* The words may also be the names of buttons, which begin with a capital letter. */}
    <span className="inline-block first-letter:lowercase">{children}</span>
  </span>
)
