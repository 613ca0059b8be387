import type { TextTable } from "../textRow.ts"

export const searchPageTexts = {} as const satisfies TextTable
