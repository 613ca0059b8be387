/** The headings of the settings: of a page, of a block within it, and of a single setting. */
import type { ReactNode } from "react"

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
  /** Marks the setting for those who look for it. */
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
