/** A searchable list of a label's options. */

import { type ReactElement, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import type { LabelOptionsProps } from "./LabelOptions.tsx"

/**
 * Loads the list and what it imports on demand; the import at the top brings in a type only.
 * Nothing stands in its place while it loads.
 */
const LabelOptions = lazyComponentKeepLoaded<LabelOptionsProps>(
  async () => (await import("./LabelOptions.tsx")).LabelOptions,
  null,
  { typed: true },
)

/**
 * Leaves out onDone, as the picker holds the open state and closes itself.
 */
interface LabelOptionsPickerProps extends Omit<LabelOptionsProps, "onDone"> {
  readonly trigger: ReactElement
  readonly hint?: string | undefined
}

export const LabelOptionsPicker = ({ trigger, hint, ...options }: LabelOptionsPickerProps) => {
  const [isOpen, setOpen] = useState(false)
  // The tooltip goes around the popover's trigger, so both act on the one button passed in.
  const button = <PopoverTrigger asChild>{trigger}</PopoverTrigger>
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {hint ? <HintTooltip label={hint}>{button}</HintTooltip> : button}
      <PopoverContent label={options.name} className="w-60 p-0!">
        <LabelOptions {...options} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}
