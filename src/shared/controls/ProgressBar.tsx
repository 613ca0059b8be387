/** Work of which it is known how much is done. */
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
