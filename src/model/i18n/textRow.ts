/** A message, its plural forms chosen by the parameter `count`, or a list or record of texts. */
export type Message =
  | string
  | { readonly one: string; readonly other: string }
  | readonly string[]
  | Readonly<Record<string, string>>

/** The message in Simplified Chinese, Traditional Chinese and English. */
export type TextRow = readonly [zhCN: Message, zhTW: Message, en: Message]

/** A table of texts; its keys are dotted and begin with the name of the table. */
export type TextTable = Readonly<Record<string, TextRow>>
