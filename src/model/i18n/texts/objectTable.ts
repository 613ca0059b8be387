import type { TextTable } from "../textRow.ts"

export const objectTableTexts = {} as const satisfies TextTable
