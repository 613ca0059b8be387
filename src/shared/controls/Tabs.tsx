import { Tabs as Radix } from "radix-ui"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { tabClass } from "./tabClass.ts"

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
    className={classNames("flex items-center gap-0.5 overflow-x-auto", className)}
    {...props}
  />
)

export const Tab = ({ className, ...props }: ComponentProps<typeof Radix.Trigger>) => (
  <Radix.Trigger className={classNames(tabClass, className)} {...props} />
)
