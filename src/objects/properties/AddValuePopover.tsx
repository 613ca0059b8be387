import { type ComponentProps, type ReactElement, useRef, useState } from "react"
import {
  Popover,
  PopoverAnchor,
  PopoverContent,
  PopoverTrigger,
} from "#shared/controls/Popover.tsx"

interface AddValuePopoverProps extends ComponentProps<typeof PopoverContent> {
  readonly open: boolean
  readonly onOpenChange: (isOpen: boolean) => void
  /** The button behind the values. */
  readonly trigger: ReactElement
}

/**
 * Adds values one after the other. It stays where it opened, though each value pushes its button on: the
 * next row would otherwise leave the pointer.
 */
export const AddValuePopover = ({
  open,
  onOpenChange,
  trigger,
  ...content
}: AddValuePopoverProps) => {
  const button = useRef<HTMLButtonElement>(null)
  /** What holds the values and the button. */
  const values = useRef<HTMLElement>(null!)
  const [start, setStart] = useState(0)
  const change = (isOpen: boolean) => {
    if (isOpen) {
      const { parentElement } = button.current!
      // The cell is as high without a value.
      values.current = parentElement!.closest<HTMLElement>(".property-value") ?? parentElement!
      const { left } = values.current.getBoundingClientRect()
      setStart(button.current!.getBoundingClientRect().left - left)
    }
    onOpenChange(isOpen)
  }
  return (
    <Popover open={open} onOpenChange={change}>
      <PopoverAnchor virtualRef={values} />
      <PopoverTrigger ref={button} asChild>
        {trigger}
      </PopoverTrigger>
      <PopoverContent alignOffset={start} {...content} />
    </Popover>
  )
}
