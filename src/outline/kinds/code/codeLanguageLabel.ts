/*
 * Gives a language's name for display: four ids are translated, and the others use their own
 * label, or the id itself when they have none.
 */
import type { CodeLanguage } from "#model/blocks/codeLanguages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"

const translated: Readonly<Record<string, MessageKey>> = {
  text: "codeLanguages.plainText",
  mermaid: "codeLanguages.mermaidDiagram",
  tikz: "codeLanguages.tikzDiagram",
  math: "codeLanguages.mathFormula",
}

/** The names of programming languages are the same everywhere. */
export const codeLanguageLabel = ({ id, label = id }: CodeLanguage): string =>
  translated[id] ? translate(translated[id]) : label
