import type { TextTable } from "../textRow.ts"

export const tagListTexts = {} as const satisfies TextTable
