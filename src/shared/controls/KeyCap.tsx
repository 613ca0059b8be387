import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** A key or a combination, as text beside the thing that it does. */
export const KeyCap = ({ children, className }: { children: ReactNode; className?: string }) => (
  <kbd className={classNames("font-sans text-xs font-normal whitespace-nowrap", className)}>
    {children}
  </kbd>
)
