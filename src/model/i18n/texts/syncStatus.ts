import type { TextTable } from "../textRow.ts"

export const syncStatusTexts = {} as const satisfies TextTable
