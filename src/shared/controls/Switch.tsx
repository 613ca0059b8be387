import * as Radix from "radix-ui/switch"
import type { ComponentProps } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** A switch that acts at once. Its name comes from a label or from `aria-label`. */
export const Switch = ({ className, ...props }: ComponentProps<typeof Radix.Root>) => (
  <Radix.Root
    data-slot="switch"
    className={classNames(
      "touch-area relative inline-flex h-5 w-8.5 flex-none items-center rounded-full bg-control p-0.5 transition-colors data-[state=checked]:bg-primary disabled:opacity-45",
      className,
    )}
    {...props}
  >
    <Radix.Thumb className="block size-4 rounded-full bg-background shadow-[0_1px_2px_oklch(0%_0_0/.2)] transition-transform data-[state=checked]:translate-x-3.5 data-[state=checked]:bg-primary-foreground" />
  </Radix.Root>
)
