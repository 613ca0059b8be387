import type { TextTable } from "../textRow.ts"

export const commonTexts = {} as const satisfies TextTable
