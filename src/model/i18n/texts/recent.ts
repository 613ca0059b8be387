import type { TextTable } from "../textRow.ts"

export const recentTexts = {} as const satisfies TextTable
