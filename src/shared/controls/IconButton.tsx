/*
 * Draws a button that holds just an icon, and uses its one `label` both as the name for screen
 * readers and as the text of the tooltip. The props of the hint go to `HintTooltip` around it, the
 * others to the button.
 */
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { HintTooltip, type HintTooltipProps } from "./HintTooltip.tsx"

const sizes = {
  sm: "size-6.5 rounded-sm",
  md: "size-7.5 rounded-md",
} as const

/**
 * `title` is left out because the browser would show it as a second tooltip.
 */
interface IconButtonProps
  extends Omit<ComponentProps<"button">, "aria-label" | "title">,
    Pick<HintTooltipProps, "keys" | "detail" | "side"> {
  /** What the button does, also shown as its tooltip. */
  label: string
  size?: keyof typeof sizes
  /** For a switch: whether it is on. */
  pressed?: boolean | undefined
}

/**
 * An undefined `pressed` omits `aria-pressed`, so only switches are announced as such. `props`
 * come last, so that handlers from a wrapper with `asChild` reach the button.
 */
export const IconButton = ({
  label,
  keys,
  detail,
  side,
  size = "md",
  pressed,
  className,
  ...props
}: IconButtonProps) => (
  <HintTooltip label={label} {...{ keys, detail }} {...(side && { side })}>
    <button
      type="button"
      data-slot="icon-button"
      aria-label={label}
      aria-pressed={pressed}
      className={classNames(
        "inline-grid shrink-0 place-items-center text-muted-foreground transition-colors touch:size-11",
        "hover:bg-accent hover:text-accent-foreground active:bg-secondary",
        "aria-expanded:bg-accent aria-expanded:text-accent-foreground",
        "aria-pressed:bg-accent aria-pressed:text-accent-foreground aria-pressed:shadow-selected",
        "disabled:pointer-events-none disabled:opacity-40",
        sizes[size],
        className,
      )}
      {...props}
    />
  </HintTooltip>
)
