import type { TextTable } from "../textRow.ts"

export const noticesTexts = {} as const satisfies TextTable
