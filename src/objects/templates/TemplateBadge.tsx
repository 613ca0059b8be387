/*
 * Renders its children as a small label that keeps its width in a flex row.
 */
import type { ReactNode } from "react"

export const TemplateBadge = ({ children }: { readonly children: ReactNode }) => (
  <span className="flex-none rounded-[5px] bg-background px-1.5 py-0.5 text-xs font-medium text-muted-foreground shadow-[inset_0_0_0_1px_var(--border)]">
    {children}
  </span>
)
