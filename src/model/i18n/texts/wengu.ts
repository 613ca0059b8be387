import type { TextTable } from "../textRow.ts"

export const wenguTexts = {} as const satisfies TextTable
