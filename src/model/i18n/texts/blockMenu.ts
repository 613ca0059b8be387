import type { TextTable } from "../textRow.ts"

export const blockMenuTexts = {} as const satisfies TextTable
