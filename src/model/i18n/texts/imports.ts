import type { TextTable } from "../textRow.ts"

export const importsTexts = {} as const satisfies TextTable
