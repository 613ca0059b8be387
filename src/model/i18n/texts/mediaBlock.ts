import type { TextTable } from "../textRow.ts"

export const mediaBlockTexts = {} as const satisfies TextTable
