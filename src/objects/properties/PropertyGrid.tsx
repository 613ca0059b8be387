/** A table with the names and values of properties, as below the title of a note. */
import { type LucideIcon, Plus } from "lucide-react"
import type { ComponentProps, ReactNode, Ref } from "react"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"

/** The classes of a value, and of the button that edits it. */
export const valueClass =
  "group/value inline-flex min-h-7 max-w-full items-center gap-1.5 rounded-sm px-1.5 text-start touch:min-w-11"

/** Stands for a missing value. On hover it shows what a press does. */
export const EmptyValue = ({ hint }: { readonly hint?: string }) => (
  <span className="text-muted-foreground">
    <span className={hint && "group-hover/value:hidden group-focus-visible/value:hidden"}>
      {translate("propertyList.empty")}
    </span>
    {hint && (
      <span className="hidden items-center gap-1 whitespace-nowrap group-hover/value:inline-flex group-focus-visible/value:inline-flex">
        <Plus aria-hidden className="size-3.5" />
        {hint}
      </span>
    )}
  </span>
)

interface PropertyGridProps {
  readonly ref?: Ref<HTMLDivElement>
  readonly children: ReactNode
}

export const PropertyGrid = ({ ref, children }: PropertyGridProps) => (
  <div ref={ref} data-meta="" className="property-grid">
    {children}
  </div>
)

interface PropertyNameProps {
  readonly name: string
  readonly icon?: LucideIcon | undefined
}

export const PropertyName = ({ name, icon: Icon }: PropertyNameProps) => (
  <span title={name} className="inline-flex min-w-0 items-center gap-1.5">
    {Icon && <Icon aria-hidden className="size-3.5 flex-none opacity-70" />}
    <span className="truncate">{name}</span>
  </span>
)

interface PropertyRowProps extends PropertyNameProps {
  readonly property: string
  /** Replaces the icon and name. */
  readonly label?: ReactNode
  /** Placed to the left of the text, in the margin. */
  readonly handle?: ReactNode
  readonly dragId?: string | undefined
  /** On which side of this row a dragged one would land. */
  readonly marker?: "before" | "after" | undefined
  readonly children: ReactNode
}

export const PropertyRow = ({
  name,
  icon,
  property,
  label,
  handle,
  dragId,
  marker,
  children,
}: PropertyRowProps) => (
  <div
    data-property={property}
    data-drag-id={dragId}
    data-drop={marker}
    className="property-row group/property"
  >
    {handle}
    <div className="property-name">{label || <PropertyName name={name} icon={icon} />}</div>
    <div className="property-value">{children}</div>
  </div>
)

interface AddValueButtonProps extends ComponentProps<"button"> {
  /** Whether there is no value, so that the button takes its place. */
  readonly empty: boolean
  readonly hint: string
}

export const AddValueButton = ({ empty, hint, className, ...props }: AddValueButtonProps) => (
  <button
    type="button"
    aria-label={hint}
    data-empty={empty ? "" : undefined}
    data-add-more={empty ? undefined : ""}
    className={classNames(
      empty
        ? `${valueClass} min-w-24 hover:bg-accent`
        : "touch-area relative inline-grid size-6 flex-none place-items-center rounded-sm text-muted-foreground opacity-60 transition-colors hover:bg-accent hover:opacity-100 focus-visible:opacity-100",
      className,
    )}
    {...props}
  >
    {empty ? <EmptyValue hint={hint} /> : <Plus aria-hidden className="size-3.5" />}
  </button>
)
