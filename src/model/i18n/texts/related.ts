import type { TextTable } from "../textRow.ts"

export const relatedTexts = {} as const satisfies TextTable
