import type { TextTable } from "../textRow.ts"

export const noteLayoutTexts = {} as const satisfies TextTable
