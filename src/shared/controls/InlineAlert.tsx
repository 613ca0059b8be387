import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react"
import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

const kinds = {
  info: { icon: Info, look: "bg-info/9 [--mark:var(--info)]" },
  success: { icon: CircleCheck, look: "bg-callout-tip/9 [--mark:var(--callout-tip)]" },
  warning: { icon: TriangleAlert, look: "bg-warning/9 [--mark:var(--warning)]" },
  error: { icon: CircleAlert, look: "bg-destructive/9 [--mark:var(--destructive)]" },
}

/** For the banner above the text of a note that says what kind of note it is. */
export const noteBannerClass =
  "my-3 flex flex-wrap items-center gap-2 rounded-lg bg-muted px-3.5 py-2.5 text-sm"

interface InlineAlertProps {
  kind?: keyof typeof kinds
  title?: ReactNode
  children?: ReactNode
  /** One button, at the end of the row. */
  action?: ReactNode
  className?: string
}

/** A message about the place where it stands. */
export const InlineAlert = ({
  kind = "info",
  title,
  children,
  action,
  className,
}: InlineAlertProps) => {
  const { icon: Icon, look } = kinds[kind]
  return (
    <div
      role={kind === "error" ? "alert" : "status"}
      data-slot="alert"
      data-kind={kind}
      className={classNames(
        "flex flex-wrap items-center gap-x-2.5 gap-y-2 rounded-lg text-accent-foreground px-3.5 py-2.5 shadow-selected",
        look,
        className,
      )}
    >
      <div className="flex min-w-40 flex-1 gap-2.5">
        <Icon aria-hidden className="mt-0.5 text-(--mark)" />
        <div className="min-w-0">
          {title && <p className="font-medium">{title}</p>}
          {children}
        </div>
      </div>
      {action}
    </div>
  )
}
