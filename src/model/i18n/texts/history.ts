import type { TextTable } from "../textRow.ts"

export const historyTexts = {} as const satisfies TextTable
