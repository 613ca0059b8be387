import type { TextTable } from "../textRow.ts"

export const convertTexts = {} as const satisfies TextTable
