import type { TextTable } from "../textRow.ts"

export const printTexts = {} as const satisfies TextTable
