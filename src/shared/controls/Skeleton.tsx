import { classNames } from "#shared/lib/classNames.ts"

/** Holds the place of something that is loading. What comes within 150 ms never shows one. */
const Skeleton = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    data-slot="skeleton"
    className={classNames("skeleton block rounded-sm bg-foreground/7", className)}
  />
)

const widths = ["w-11/12", "w-3/5", "w-4/5", "w-2/5", "w-3/4", "w-1/2"]

/** A text that is loading. */
export const SkeletonLines = ({
  label,
  lines = 3,
  className,
}: {
  /** Said to screen readers. */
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
