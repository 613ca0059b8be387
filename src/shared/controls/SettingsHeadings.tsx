/** The headings of the settings: of a page, of a block within it, and of a single setting. */
import type { ReactNode } from "react"
import { Switch } from "./Switch.tsx"

interface HeadingProps {
  readonly children: ReactNode
  readonly hint?: ReactNode
}

const Hint = ({ children }: { readonly children: ReactNode }) =>
  children ? (
    <p className="mt-0.5 max-w-140 text-compact text-muted-foreground">{children}</p>
  ) : null

export const SettingsPageHeading = ({ children, hint }: HeadingProps) => (
  <header className="mb-6">
    <h2 className="text-lg/6 font-semibold">{children}</h2>
    <Hint>{hint}</Hint>
  </header>
)

const SettingsSubheading = ({ children, hint }: HeadingProps) => (
  <header className="mb-2.5">
    <h3 className="font-medium">{children}</h3>
    <Hint>{hint}</Hint>
  </header>
)

interface SettingProps {
  /** The value of `data-setting`, by which the element of the setting can be found. */
  readonly name: string
  readonly title: string
  readonly hint?: ReactNode
  readonly children?: ReactNode
}

export const Setting = ({ name, title, hint, children }: SettingProps) => (
  <section aria-label={title} data-setting={name} className="mb-8">
    <SettingsSubheading hint={hint}>{title}</SettingsSubheading>
    {children}
  </section>
)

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
    className="flex max-w-96 items-center gap-4 rounded-lg px-3.5 py-3 shadow-[inset_0_0_0_1px_var(--border)]"
    {...marks}
  >
    <span className="min-w-0 flex-1">
      {label}
      {hint && <span className="block text-compact text-muted-foreground">{hint}</span>}
    </span>
    <Switch aria-label={label} checked={checked} onCheckedChange={onChange} />
  </label>
)
