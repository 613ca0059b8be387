/*
 * Offers two ways to choose one of a few text values: a compact bar of segments and a list of
 * full-width rows. Both are controlled: the chosen value comes in as a prop, a press only calls
 * `onChange`, and the display changes once the caller passes the new value back. Radix supplies
 * the roles and the keyboard handling, and its `aria-checked` attribute drives the styling of the
 * chosen entry.
 */
import * as RadioGroup from "radix-ui/radio-group"
import * as ToggleGroup from "radix-ui/toggle-group"
import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

const sizes = { sm: "h-6 min-w-6 px-2 text-xs", md: "h-7 min-w-7 px-2.5" } as const

/**
 * The colours hang on `aria-checked`, which Radix sets on the items of a group of type "single".
 * With type "multiple" the items carry `aria-pressed` instead, and the chosen segment would lose
 * its look.
 */
const tones = {
  muted:
    "aria-checked:bg-background aria-checked:text-accent-foreground aria-checked:shadow-[0_0_0_1px_var(--surface-ring),0_1px_2px_oklch(0%_0_0/.06)] dark:aria-checked:bg-foreground/14",
  primary: "aria-checked:bg-primary aria-checked:text-primary-foreground",
} as const

interface SegmentOption<Value extends string> {
  /**
   * Must differ from the values of the other options, as it also serves as the React key.
   */
  readonly value: Value
  readonly label: ReactNode
  /** Shown while the pointer rests on the segment. */
  readonly title?: string
  /**
   * Needed where `label` is a bare icon, which gives screen readers no text to read.
   */
  readonly ariaLabel?: string
}

interface SegmentedControlProps<Value extends string> {
  label: string
  value: Value
  options: readonly SegmentOption<Value>[]
  /**
   * Called only for a real change. With "a" chosen, a press on "b" calls it with "b", while a
   * second press on "a" calls nothing.
   */
  onChange: (value: Value) => void
  size?: keyof typeof sizes
  tone?: keyof typeof tones
  className?: string
  /**
   * Added to every segment, after the classes of size and tone; `className` goes to the bar around
   * them.
   */
  segmentClassName?: string
}

/** One of a few values; one is always chosen. */
export const SegmentedControl = <Value extends string>({
  label,
  value,
  options,
  onChange,
  size = "sm",
  tone = "muted",
  className,
  segmentClassName,
}: SegmentedControlProps<Value>) => (
  <ToggleGroup.Root
    type="single"
    data-slot="segmented-control"
    aria-label={label}
    value={value}
    onValueChange={next => {
      // Radix reports an empty text for a click on the chosen segment, which must stay chosen.
      if (next && next !== value) onChange(next as Value)
    }}
    className={classNames("inline-flex items-center rounded-md bg-muted p-0.5", className)}
  >
    {options.map(option => (
      <ToggleGroup.Item
        key={option.value}
        value={option.value}
        title={option.title}
        aria-label={option.ariaLabel}
        className={classNames(
          "inline-flex flex-auto items-center justify-center gap-1.5 rounded-[max(0px,calc(var(--radius)*.8-2px))] font-medium whitespace-nowrap text-muted-foreground transition-colors hover:text-foreground touch:h-10 touch:min-w-11",
          sizes[size],
          tones[tone],
          segmentClassName,
        )}
      >
        {option.label}
      </ToggleGroup.Item>
    ))}
  </ToggleGroup.Root>
)

interface ChoiceOption<Value extends string> {
  readonly value: Value
  /**
   * Plain text, unlike the label of a segment: it names the row and is cut off with an ellipsis
   * where the row is too narrow.
   */
  readonly label: string
  /** The language of the label, if it isn't the page's. */
  readonly lang?: string
  /** Shown at the end of the row. */
  readonly picture?: ReactNode
}

interface ChoicesProps<Value extends string> {
  readonly label: string
  readonly value: Value
  readonly options: readonly ChoiceOption<Value>[]
  /**
   * Receives what Radix reports, without the check that `SegmentedControl` makes. A radio can't be
   * switched off by pressing it again, so no empty value has to be held back here.
   */
  readonly onChange: (value: Value) => void
  readonly className?: string
}

/** One of several values, each in a row of its own. The whole row can be pressed. */
export const Choices = <Value extends string>({
  label,
  value,
  options,
  onChange,
  className,
}: ChoicesProps<Value>) => (
  <RadioGroup.Root
    data-slot="choices"
    aria-label={label}
    value={value}
    onValueChange={next => onChange(next as Value)}
    className={classNames("grid max-w-96 gap-1.5", className)}
  >
    {options.map(option => (
      <RadioGroup.Item
        key={option.value}
        value={option.value}
        lang={option.lang}
        className="group flex h-10 items-center gap-2.5 rounded-md px-3 text-start shadow-[inset_0_0_0_1px_var(--border)] transition-colors hover:bg-accent aria-checked:bg-accent aria-checked:shadow-[inset_0_0_0_1.5px_var(--color-control)] max-md:h-11"
      >
        <span className="grid size-4 flex-none place-items-center rounded-full border-[1.5px] border-control group-aria-checked:border-[5px] group-aria-checked:border-primary" />
        <span className="truncate">{option.label}</span>
        {option.picture}
      </RadioGroup.Item>
    ))}
  </RadioGroup.Root>
)
