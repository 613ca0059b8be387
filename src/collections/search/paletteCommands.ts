/** The palette runs commands of the whole application, which the frame hands to it. */
import type { LucideIcon } from "lucide-react"
import { supportedLanguages } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translatorFor } from "#model/i18n/translate.ts"

export interface PaletteCommand {
  readonly id: string
  readonly label: string
  /** Other words that it is found by. */
  readonly keywords: readonly string[]
  readonly icon: LucideIcon
  /** The keys that do the same. */
  readonly keys?: string
  readonly run: () => void
  /** Leaves the palette open. */
  readonly stay?: boolean
  /** Runs when the text that was written in has the caret again, as it had before the palette. */
  readonly needsCaret?: boolean
}

/** A text in all languages, so that a command is found in any of them. */
export const inAllLanguages = (...keys: readonly MessageKey[]): string[] =>
  supportedLanguages.flatMap(({ code }) => keys.map(key => translatorFor(code)(key)))

export const filterCommands = (
  commands: readonly PaletteCommand[],
  query: string,
): readonly PaletteCommand[] => {
  const wanted = query.trim().toLowerCase()
  return commands.filter(({ label, keywords }) =>
    [label, ...keywords].some(text => text.toLowerCase().includes(wanted)),
  )
}
