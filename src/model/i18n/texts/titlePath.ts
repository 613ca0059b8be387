import type { TextTable } from "../textRow.ts"

export const titlePathTexts = {} as const satisfies TextTable
