/*
 * Draws a checkbox on Radix's, which keeps the state and writes it to data-state. The classes and
 * both icons follow that attribute, so nothing here tracks the state: the tick hides and the dash
 * appears when it is indeterminate. The edge is a shadow in the colour of --edge, which comes from
 * the given token or else from the usual control colour.
 */
import { Check, Minus } from "lucide-react"
import * as Radix from "radix-ui/checkbox"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import type { ColorTokenName } from "#shared/lib/theme/themeTokens.ts"

/**
 * edge takes the name of a token, not a CSS colour: type-idea becomes var(--type-idea), so the
 * edge changes with the theme.
 */
interface CheckboxProps extends Omit<ComponentProps<typeof Radix.Root>, "color"> {
  /** The colour of its edge while it is empty. */
  edge?: ColorTokenName | undefined
  /** The mark is pale, for something that is done. */
  faded?: boolean
}

/** Its name comes from a label or from `aria-label`. */
export const Checkbox = ({ edge, faded = false, className, style, ...props }: CheckboxProps) => (
  <Radix.Root
    data-slot="checkbox"
    className={classNames(
      "touch-area relative grid size-4 flex-none place-items-center rounded-xs text-background shadow-[inset_0_0_0_1.5px_var(--edge)] transition-colors",
      "data-[state=checked]:shadow-none data-[state=indeterminate]:shadow-none disabled:opacity-45",
      faded
        ? "data-[state=checked]:bg-muted-foreground"
        : "data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground data-[state=indeterminate]:bg-primary data-[state=indeterminate]:text-primary-foreground",
      edge ? undefined : "[--edge:var(--color-control)]",
      className,
    )}
    style={edge ? ({ ...style, "--edge": `var(--${edge})` } as typeof style) : style}
    {...props}
  >
    <Radix.Indicator className="group">
      <Check
        aria-hidden
        strokeWidth={3.6}
        className="size-3 stroke-[3.6] group-data-[state=indeterminate]:hidden"
      />
      <Minus
        aria-hidden
        className="hidden size-3 stroke-[3.6] group-data-[state=indeterminate]:block"
      />
    </Radix.Indicator>
  </Radix.Root>
)
