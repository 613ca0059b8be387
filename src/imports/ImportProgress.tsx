/*
 * Draws two small parts of the import screens: a progress bar with its label below it, and a
 * collapsed list under a summary. Both depend only on their props and keep no state. Texts are
 * shown as given, so callers translate them first.
 */
import type { ReactNode } from "react"
import { ProgressBar } from "#shared/controls/ProgressBar.tsx"
import { clamp01 } from "#shared/lib/clamp.ts"

interface ImportProgressBarProps {
  /** From 0 to 1. */
  readonly value: number
  readonly label: string
}

export const ImportProgressBar = ({ value, label }: ImportProgressBarProps) => {
  // Clamping before rounding keeps the bar within 0 to 100: 0.456 gives 46, and 1.2 gives 100.
  const percent = Math.round(clamp01(value) * 100)
  return (
    <div className="grid gap-1.5">
      <ProgressBar percent={percent} label={label} />
      <p className="text-compact text-muted-foreground tabular-nums">{label}</p>
    </div>
  )
}

interface ImportDetailsListProps {
  readonly summary: string
  readonly items: readonly ReactNode[]
  /** What kind of problem the items have. */
  readonly problem?: string
}

/**
 * Items are keyed by position, because they may be any nodes and equal strings may repeat.
 */
export const ImportDetailsList = ({ summary, items, problem }: ImportDetailsListProps) => (
  <details data-import-problem={problem} className="text-compact">
    <summary className="cursor-pointer text-muted-foreground hover:text-foreground touch:py-2.5">
      {summary}
    </summary>
    <ul className="mt-1 max-h-48 overflow-y-auto rounded-md bg-secondary/50 px-3 py-2 [overflow-wrap:anywhere]">
      {items.map((item, index) => (
        <li key={index}>{item}</li>
      ))}
    </ul>
  </details>
)
