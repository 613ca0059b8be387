import type { TextTable } from "../textRow.ts"

export const embedTexts = {} as const satisfies TextTable
