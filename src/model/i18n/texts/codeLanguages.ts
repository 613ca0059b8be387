import type { TextTable } from "../textRow.ts"

export const codeLanguagesTexts = {} as const satisfies TextTable
