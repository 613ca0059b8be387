import type { TextTable } from "../textRow.ts"

export const exportsTexts = {} as const satisfies TextTable
