/*
 * Draws a button from a look and a size, or lends the same classes to another element through
 * Radix's Slot. The remaining props are spread last, so handlers and attributes from wrappers
 * reach the element.
 */
import * as Slot from "radix-ui/slot"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/**
 * The keys are also the permitted values of the look prop, so an entry added here extends the
 * type.
 */
const looks = {
  primary: "bg-primary text-primary-foreground hover:bg-primary/88 active:bg-primary/80",
  secondary: "bg-secondary text-secondary-foreground hover:bg-foreground/9 active:bg-foreground/12",
  // A chosen one has a line around it, since on a grey surface it would look disabled.
  outline:
    "bg-background text-foreground shadow-raised hover:bg-accent active:bg-secondary aria-pressed:shadow-[inset_0_0_0_1.5px_var(--foreground)]",
  quiet: "hover:bg-accent hover:text-accent-foreground active:bg-secondary",
  destructive: "bg-destructive text-background hover:bg-destructive/88 active:bg-destructive/80",
} as const

/**
 * Where the touch variant applies, the minimum height set in Button exceeds all three of these
 * heights.
 */
const sizes = {
  sm: "h-7 gap-1.5 rounded-sm px-2.5 text-compact",
  md: "h-8 gap-2 rounded-md px-3",
  lg: "h-10 gap-2 rounded-md px-4",
} as const

export interface ButtonProps extends ComponentProps<"button"> {
  look?: keyof typeof looks
  size?: keyof typeof sizes
  /** Gives the look to the button's only child, for example a link. */
  asChild?: boolean
}

/**
 * type defaults to button, because a button without a type submits the form it stands in.
 */
export const Button = ({
  look = "secondary",
  size = "md",
  asChild = false,
  type = "button",
  className,
  ...props
}: ButtonProps) => {
  // Slot merges the props into the only child and adds no element of its own. type is left out
  // then, since on a link it would describe the target's media type.
  const Element = asChild ? Slot.Root : "button"
  return (
    <Element
      data-slot="button"
      {...(asChild ? {} : { type })}
      className={classNames(
        "inline-flex shrink-0 items-center justify-center font-medium whitespace-nowrap transition-colors",
        "touch:min-h-11 disabled:pointer-events-none disabled:opacity-45 aria-disabled:opacity-45",
        looks[look],
        sizes[size],
        className,
      )}
      {...props}
    />
  )
}
