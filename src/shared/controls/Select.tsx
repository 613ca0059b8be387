import { Check, ChevronDown } from "lucide-react"
import * as Radix from "radix-ui/select"
import { type ReactNode, useEffect } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { PressShield } from "./PressShield.tsx"
import { keepPopupEvents } from "./popupEvents.ts"

interface SelectOption<Value extends string> {
  readonly value: Value
  readonly label: ReactNode
  readonly icon?: ReactNode
  readonly disabled?: boolean
}

interface SelectProps<Value extends string> {
  /** Its name for screen readers. Not needed if a label points at `id`. */
  label?: string
  id?: string
  value: Value | null
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
  placeholder?: string
  disabled?: boolean
  className?: string
}

// Radix uses the empty text for "nothing chosen", but an option may have it as its value.
const toRadix = (value: string) => `=${value}`
const fromRadix = (value: string) => value.slice(1)

/**
 * Makes the page behind an open list inert. Radix hides it only from screen readers, and the
 * Tab key would still reach it.
 */
const InertPage = () => {
  useEffect(() => {
    const made: HTMLElement[] = []
    const frame = requestAnimationFrame(() => {
      for (const element of document.querySelectorAll<HTMLElement>("[data-aria-hidden=true]")) {
        if (element.inert) continue
        element.inert = true
        made.push(element)
      }
    })
    return () => {
      cancelAnimationFrame(frame)
      for (const element of made) element.inert = false
    }
  }, [])
  return null
}

export const Select = <Value extends string>({
  label,
  id,
  value,
  options,
  onChange,
  placeholder,
  disabled = false,
  className,
}: SelectProps<Value>) => (
  <Radix.Root
    value={value === null ? "" : toRadix(value)}
    onValueChange={next => {
      // When the form around it is reset, Radix reports an empty text.
      if (next) onChange(fromRadix(next) as Value)
    }}
    disabled={disabled}
  >
    <Radix.Trigger
      id={id}
      aria-label={label}
      data-slot="select"
      className={classNames(
        "field inline-flex items-center gap-2 pr-2 text-start data-placeholder:text-muted-foreground",
        className,
      )}
    >
      <span className="min-w-0 flex-1 truncate">
        <Radix.Value placeholder={placeholder} />
      </span>
      <ChevronDown aria-hidden className="text-muted-foreground" />
    </Radix.Trigger>
    <Radix.Portal>
      <Radix.Content
        position="popper"
        sideOffset={4}
        collisionPadding={8}
        data-slot="select-content"
        className="floating float-in max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) overflow-hidden"
        {...keepPopupEvents({})}
      >
        <PressShield mouse />
        <InertPage />
        <Radix.Viewport className="p-[5px]">
          {options.map(option => (
            <Radix.Item
              key={option.value}
              value={toRadix(option.value)}
              disabled={option.disabled}
              className="menu-row aria-selected:not-data-highlighted:bg-transparent"
            >
              {option.icon}
              <Radix.ItemText>{option.label}</Radix.ItemText>
              <span className="ml-auto grid size-4 flex-none place-items-center">
                <Radix.ItemIndicator>
                  <Check aria-hidden />
                </Radix.ItemIndicator>
              </span>
            </Radix.Item>
          ))}
        </Radix.Viewport>
      </Radix.Content>
    </Radix.Portal>
  </Radix.Root>
)
