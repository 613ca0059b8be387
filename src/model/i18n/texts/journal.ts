import type { TextTable } from "../textRow.ts"

export const journalTexts = {} as const satisfies TextTable
