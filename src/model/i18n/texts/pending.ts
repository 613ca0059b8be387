import type { TextTable } from "../textRow.ts"

export const pendingTexts = {} as const satisfies TextTable
