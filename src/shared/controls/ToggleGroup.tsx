/*
 * Dresses Radix's toggle group as a row of small buttons. The `type` among the passed props
 * decides whether one or several items can be on. With `single`, pressing the item that is on
 * turns it off, so callers must be ready for an empty value.
 */
import { ToggleGroup as Radix } from "radix-ui"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** Buttons that are on or off, one or several at a time, perhaps none. */
export const ToggleGroup = ({
  label,
  className,
  ...props
}: ComponentProps<typeof Radix.Root> & { label: string }) => (
  <Radix.Root
    data-slot="toggle-group"
    aria-label={label}
    className={classNames("inline-flex items-center gap-0.5", className)}
    {...props}
  />
)

/**
 * Works only inside `ToggleGroup`; its look follows the `data-state` that Radix writes.
 */
export const ToggleGroupItem = ({ className, ...props }: ComponentProps<typeof Radix.Item>) => (
  <Radix.Item
    data-slot="toggle-group-item"
    className={classNames(
      "inline-flex h-7.5 min-w-7.5 items-center justify-center gap-1.5 rounded-md px-2 text-muted-foreground transition-colors touch:h-11 touch:min-w-11",
      "hover:bg-accent hover:text-accent-foreground data-[state=on]:bg-accent data-[state=on]:text-accent-foreground data-[state=on]:shadow-selected",
      "disabled:opacity-45",
      className,
    )}
    {...props}
  />
)
