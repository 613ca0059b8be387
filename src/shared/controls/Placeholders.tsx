/** What a view shows while it is empty or still loading. */
import type { LucideIcon } from "lucide-react"
import type { ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"

interface EmptyStateProps {
  icon?: LucideIcon
  /** One sentence. */
  children: ReactNode
  /** One button. */
  action?: ReactNode
  className?: string
}

/** Shown by a list or page without any entries, in line with its text. */
export const EmptyState = ({ icon: Icon, children, action, className }: EmptyStateProps) => {
  // While notes are being read, an empty list doesn't mean that there are none.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  if (isLoading) return null
  return (
    <div
      data-slot="empty"
      className={classNames("grid justify-items-start gap-3 py-3 text-muted-foreground", className)}
    >
      {Icon && <Icon aria-hidden className="size-5 opacity-70" />}
      <p>{children}</p>
      {action}
    </div>
  )
}

/** The grey shape of something that is loading. It appears only after 150 ms. */
const Skeleton = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    data-slot="skeleton"
    className={classNames("skeleton block rounded-sm bg-foreground/7", className)}
  />
)

const widths = ["w-11/12", "w-3/5", "w-4/5", "w-2/5", "w-3/4", "w-1/2"]

/** The grey lines of a text that is loading. */
export const SkeletonLines = ({
  label,
  lines = 3,
  className,
}: {
  /** Read out by screen readers. */
  label: string
  lines?: number
  className?: string
}) => (
  <div role="status" className={classNames("grid gap-3", className)}>
    <span className="sr-only">{label}</span>
    {Array.from({ length: lines }, (_, line) => (
      <Skeleton key={line} className={classNames("h-3.5", widths[line % widths.length])} />
    ))}
  </div>
)

/** Shown while the code of a view is loading. */
export const LoadingView = ({ className = "p-6" }: { className?: string }) => (
  <SkeletonLines label={translate("graphTools.loadingView")} className={className} />
)

/** Shows how much of a piece of work is done. */
export const ProgressBar = ({ percent, label }: { percent: number; label: string }) => (
  <div
    role="progressbar"
    aria-label={label}
    aria-valuenow={percent}
    aria-valuemin={0}
    aria-valuemax={100}
    className="h-1.5 overflow-hidden rounded-full bg-foreground/9"
  >
    <div
      className="h-full rounded-full bg-primary transition-[width] duration-300"
      style={{ width: `${percent}%` }}
    />
  </div>
)
