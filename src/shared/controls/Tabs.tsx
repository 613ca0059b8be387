/*
 * Gives Radix tabs the application's look, while Radix keeps the chosen value and joins each
 * trigger to the panel with the same `value`. The chosen look hangs on ARIA attributes, not on
 * Radix's `data-state`, so links can share it with no Radix parts around them.
 */
import * as Radix from "radix-ui/tabs"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** The look of tabs. Tabs that are links have it too, with `aria-selected` or `aria-current`. */
export const tabClass = classNames(
  "inline-flex h-7.5 max-w-80 flex-none items-center gap-[7px] rounded-md px-2.5 whitespace-nowrap text-muted-foreground transition-colors touch:h-11",
  "hover:text-foreground",
  "aria-selected:bg-accent aria-selected:font-medium aria-selected:text-accent-foreground aria-selected:shadow-selected",
  "aria-[current=page]:bg-accent aria-[current=page]:font-medium aria-[current=page]:text-accent-foreground aria-[current=page]:shadow-selected",
  "disabled:opacity-45",
)

/**
 * Lists and panels must stand inside it, since they read the chosen value from its context.
 */
export const Tabs = Radix.Root

export const TabPanel = ({ className, ...props }: ComponentProps<typeof Radix.Content>) => (
  <Radix.Content className={classNames("outline-none", className)} {...props} />
)

export const TabList = ({
  label,
  className,
  ...props
}: ComponentProps<typeof Radix.List> & { label: string }) => (
  <Radix.List
    aria-label={label}
    className={classNames(
      "flex items-center gap-0.5 overflow-x-auto [scrollbar-width:none]",
      className,
    )}
    {...props}
  />
)

/**
 * Radix sets `aria-selected` on the trigger, which switches on the chosen look in `tabClass`.
 */
export const Tab = ({ className, ...props }: ComponentProps<typeof Radix.Trigger>) => (
  <Radix.Trigger className={classNames(tabClass, className)} {...props} />
)
