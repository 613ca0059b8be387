import type { TextTable } from "../textRow.ts"

export const firstSyncTexts = {} as const satisfies TextTable
