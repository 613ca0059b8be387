import type { TextTable } from "../textRow.ts"

export const iconCoverTexts = {} as const satisfies TextTable
