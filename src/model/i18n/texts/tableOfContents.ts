import type { TextTable } from "../textRow.ts"

export const tableOfContentsTexts = {} as const satisfies TextTable
