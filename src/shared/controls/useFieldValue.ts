import { type RefObject, useLayoutEffect, useRef } from "react"

/**
 * In place of `value` for fields of days, times and numbers: with that, React writes the attribute
 * too, at which Firefox empties all of a day or time that is half typed. `data-empty` is for the looks.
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
