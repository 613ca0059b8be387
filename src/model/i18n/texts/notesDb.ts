import type { TextTable } from "../textRow.ts"

export const notesDbTexts = {} as const satisfies TextTable
