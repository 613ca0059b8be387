import type { ComponentProps, ReactNode } from "react"
import { supportedLanguages } from "#model/i18n/languages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { showDeviceIn } from "../startup/languageChoice.ts"

/** The languages by their own names, for whoever can't read the card. */
const LanguageButtons = () => {
  const current = useLanguage()
  return (
    <div className="mt-5 flex flex-wrap justify-center gap-x-1 text-xs text-muted-foreground">
      {supportedLanguages.map(({ code, name }) => (
        <button
          key={code}
          type="button"
          lang={code}
          aria-current={code === current || undefined}
          className="rounded-sm px-2 leading-7 transition-colors hover:text-foreground aria-[current]:text-foreground touch:min-h-11"
          onClick={() => showDeviceIn(code)}
        >
          {name}
        </button>
      ))}
    </div>
  )
}

/** The name and logo of the application, on every card. */
const AccessBrand = () => (
  <div data-access-brand="" className="flex items-center gap-2.5">
    <img src="/app/logo.png" alt="" width={34} height={34} className="dark:invert" />
    <span lang="en" className="text-base/6 font-semibold tracking-tight">
      morvi-os
    </span>
    <span className="rounded-full px-1.5 text-[11px] leading-4 text-muted-foreground inset-ring inset-ring-border">
      {translate("brand.beta")}
    </span>
  </div>
)

interface GateCardProps extends Omit<ComponentProps<"section">, "title"> {
  readonly title: ReactNode
  readonly titleId?: string
  /** A sentence below the title. */
  readonly hint?: ReactNode
  /** The buttons, most likely one first. */
  readonly actions?: ReactNode
  /** A short text below the buttons. */
  readonly footer?: ReactNode
  /** Offers the other languages, since nobody has signed in yet. */
  readonly isFirstPage?: boolean
  /** Replaces the name of the application. */
  readonly badge?: ReactNode
}

/**
 * A card with one message and its actions, in the middle of the window. On phones it fills the
 * screen.
 */
export const GateCard = ({
  title,
  titleId,
  hint,
  actions,
  footer,
  isFirstPage = false,
  badge,
  className,
  children,
  ...props
}: GateCardProps) => (
  <section
    className={classNames(
      "sheet m-auto flex w-full max-w-105 flex-col p-8.5 max-md:m-0 max-md:min-h-full max-md:max-w-none max-md:px-5",
      className,
    )}
    {...props}
  >
    {badge ?? <AccessBrand />}
    <h1 id={titleId} className="mt-6.5 heading-2 text-balance">
      {title}
    </h1>
    {hint && <p className="mt-1.5 text-pretty text-muted-foreground">{hint}</p>}
    {children}
    {actions && (
      <div className="mt-6.5 flex flex-wrap gap-2 *:flex-1 max-md:flex-col">{actions}</div>
    )}
    {footer && <p className="mt-3.5 text-center text-xs text-muted-foreground">{footer}</p>}
    {isFirstPage && <LanguageButtons />}
  </section>
)

/** The whole window around a card. */
export const GateWindow = ({ children, ...props }: ComponentProps<"main">) => (
  <main className="flex min-h-dvh bg-sidebar p-5 max-md:p-0" {...props}>
    {children}
  </main>
)
