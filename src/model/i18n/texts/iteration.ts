import type { TextTable } from "../textRow.ts"

export const iterationTexts = {} as const satisfies TextTable
