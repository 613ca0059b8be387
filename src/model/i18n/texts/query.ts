import type { TextTable } from "../textRow.ts"

export const queryTexts = {} as const satisfies TextTable
