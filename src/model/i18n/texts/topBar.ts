import type { TextTable } from "../textRow.ts"

export const topBarTexts = {} as const satisfies TextTable
