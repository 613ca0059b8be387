import type { TextTable } from "../textRow.ts"

export const partsTexts = {} as const satisfies TextTable
