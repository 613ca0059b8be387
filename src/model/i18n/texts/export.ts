import type { TextTable } from "../textRow.ts"

export const exportTexts = {} as const satisfies TextTable
