import type { TextTable } from "../textRow.ts"

export const trashPageTexts = {} as const satisfies TextTable
