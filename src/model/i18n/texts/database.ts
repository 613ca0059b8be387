import type { TextTable } from "../textRow.ts"

export const databaseTexts = {} as const satisfies TextTable
