/** The value if it is a text, else an empty text. For values from storage or from outside. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

/** The choice that a value from storage or from outside names, or else the first one. */
export const choiceOf = <Choice>(
  choices: readonly [Choice, ...(readonly Choice[])],
  value: unknown,
): Choice => choices.find(choice => choice === value) ?? choices[0]

/** All texts of a list from storage or from outside. Other entries are skipped. */
export const textsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter(value => typeof value === "string") : []
