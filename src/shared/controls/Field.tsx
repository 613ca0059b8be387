import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  useId,
  useLayoutEffect,
  useRef,
} from "react"
import { classNames } from "#shared/lib/classNames.ts"

interface FieldProps {
  label: ReactNode
  hint?: ReactNode
  /** Shown instead of the hint, and read out. */
  error?: ReactNode
  className?: string
  /** Draws the control. It must use these ids, which connect it with the label, hint and error. */
  children: (control: {
    id: string
    "aria-describedby": string | undefined
    "aria-invalid": true | undefined
  }) => ReactNode
}

/** A control with its label above and a line of help below. */
export const Field = ({ label, hint, error, className, children }: FieldProps) => {
  const id = useId()
  const note = error ?? hint
  return (
    <div className={classNames("grid content-start gap-1.5", className)}>
      <label htmlFor={id} className="font-medium">
        {label}
      </label>
      {children({
        id,
        "aria-describedby": note ? `${id}-note` : undefined,
        "aria-invalid": error ? true : undefined,
      })}
      {note && (
        <p
          id={`${id}-note`}
          role={error ? "alert" : undefined}
          className={classNames("text-xs", error ? "text-destructive" : "text-muted-foreground")}
        >
          {note}
        </p>
      )}
    </div>
  )
}

/** The bare box. It needs a name: `aria-label`, or a `Field` around it. */
export const TextInput = ({ className, type = "text", ...props }: ComponentProps<"input">) => (
  <input
    data-slot="input"
    type={type}
    className={classNames("field", className)}
    // Phones would begin an address with a capital letter, and correct it.
    {...(props.inputMode === "url" && { autoCapitalize: "none", autoCorrect: "off" })}
    {...props}
  />
)

export const TextArea = ({ className, ...props }: ComponentProps<"textarea">) => (
  <textarea
    data-slot="textarea"
    className={classNames(
      "field field-sizing-content h-auto min-h-18 resize-none py-1.5",
      className,
    )}
    {...props}
  />
)

interface TextFieldProps
  extends Omit<ComponentProps<"input">, "id">,
    Pick<FieldProps, "label" | "hint" | "error"> {}

export const TextField = ({ label, hint, error, className, ...input }: TextFieldProps) => (
  <Field label={label} hint={hint} error={error} {...(className && { className })}>
    {control => <TextInput {...control} {...input} />}
  </Field>
)

/**
 * Sets the value of fields of days, times and numbers, in place of `value`. With `value` React also
 * writes the attribute, and Firefox then empties a day or time that is half typed.
 */
export const useFieldValue = (value: string): RefObject<HTMLInputElement | null> => {
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    const input = field.current
    if (!input) return
    if (input.value !== value) input.value = value
    input.toggleAttribute("data-empty", value === "")
  })
  return field
}
