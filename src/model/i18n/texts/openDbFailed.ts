import type { TextTable } from "../textRow.ts"

export const openDbFailedTexts = {} as const satisfies TextTable
