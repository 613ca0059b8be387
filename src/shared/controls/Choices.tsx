/*
 * Draws a labelled radio group from a list of options. It holds no state: Radix reports a newly
 * chosen row through `onChange`, and the mark moves only when the caller passes the new value back
 * in. The look of the chosen row hangs on the `aria-checked` that Radix sets.
 */
import { RadioGroup } from "radix-ui"
import type { ReactNode } from "react"
import { classNames } from "#shared/lib/classNames.ts"

interface ChoiceOption<Value extends string> {
  /**
   * Also the React key of the row, so it must be unique within `options`.
   */
  readonly value: Value
  readonly label: string
  /** Of the label, when it is in a language of its own. */
  readonly lang?: string
  /** At the end of the row. */
  readonly picture?: ReactNode
}

interface ChoicesProps<Value extends string> {
  readonly label: string
  /**
   * A value that matches no option leaves the rows unchecked.
   */
  readonly value: Value
  readonly options: readonly ChoiceOption<Value>[]
  /**
   * Radix hands back a plain string. The cast to `Value` holds because the rows take their values
   * from `options`.
   */
  readonly onChange: (value: Value) => void
  readonly className?: string
}

/** One of several values, each a row that can be pressed anywhere. */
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
        <span className="grid size-4 flex-none place-items-center rounded-full shadow-[inset_0_0_0_1.5px_var(--color-control)] group-aria-checked:shadow-[inset_0_0_0_5px_var(--primary)]" />
        <span className="truncate">{option.label}</span>
        {option.picture}
      </RadioGroup.Item>
    ))}
  </RadioGroup.Root>
)
