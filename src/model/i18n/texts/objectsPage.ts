import type { TextTable } from "../textRow.ts"

export const objectsPageTexts = {} as const satisfies TextTable
