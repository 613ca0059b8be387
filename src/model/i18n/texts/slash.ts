import type { TextTable } from "../textRow.ts"

export const slashTexts = {} as const satisfies TextTable
