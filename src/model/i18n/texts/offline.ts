import type { TextTable } from "../textRow.ts"

export const offlineTexts = {} as const satisfies TextTable
