import type { ReactNode } from "react"
import { Switch } from "#shared/controls/Switch.tsx"

interface SwitchRowProps {
  readonly label: string
  readonly hint?: ReactNode
  readonly checked: boolean
  readonly onChange: (isOn: boolean) => void
}

/** A setting that is on or off; the whole row can be pressed. */
export const SwitchRow = ({ label, hint, checked, onChange, ...marks }: SwitchRowProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: The switch is a button that it labels.
  <label
    className="flex max-w-140 items-center gap-4 rounded-lg px-3.5 py-3 shadow-[inset_0_0_0_1px_var(--border)]"
    {...marks}
  >
    <span className="min-w-0 flex-1">
      {label}
      {hint && <span className="block text-compact text-muted-foreground">{hint}</span>}
    </span>
    <Switch aria-label={label} checked={checked} onCheckedChange={onChange} />
  </label>
)
