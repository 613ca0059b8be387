import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

interface EmptyStateProps {
  icon?: ReactNode
  /** One sentence. */
  children: ReactNode
  /** One button. */
  action?: ReactNode
  className?: string
}

/** What a list or page shows when there is nothing to show. */
export const EmptyState = ({ icon, children, action, className }: EmptyStateProps) => (
  <div
    data-slot="empty"
    className={classNames(
      "flex flex-col items-center gap-3 px-6 py-14 text-center text-balance text-muted-foreground",
      className,
    )}
  >
    {icon && <span className="opacity-60 [&>.lucide]:size-6 [&>.lucide]:stroke-[1.5]">{icon}</span>}
    <p className="max-w-80">{children}</p>
    {action}
  </div>
)
