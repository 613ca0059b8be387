import type { TextTable } from "../textRow.ts"

export const tagTidyTexts = {} as const satisfies TextTable
