import type { TextTable } from "../textRow.ts"

export const mergeTexts = {} as const satisfies TextTable
