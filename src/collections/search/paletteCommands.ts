/** The form of the commands that the application's frame hands to the palette. */
import type { LucideIcon } from "lucide-react"
import { supportedLanguages } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translatorFor } from "#model/i18n/translate.ts"

export interface PaletteCommand {
  readonly id: string
  readonly label: string
  /** Further words by which the command is found. */
  readonly keywords: readonly string[]
  readonly icon: LucideIcon
  /** The keys that run the command outside of the palette. */
  readonly keys?: string
  readonly run: () => void
  /** The palette stays open after the command. */
  readonly stay?: boolean
  /** The command runs after the text has its caret back. */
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
