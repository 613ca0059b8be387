import type { TextTable } from "../textRow.ts"

export const offlineLimitsTexts = {} as const satisfies TextTable
