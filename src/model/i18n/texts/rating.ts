import type { TextTable } from "../textRow.ts"

export const ratingTexts = {} as const satisfies TextTable
