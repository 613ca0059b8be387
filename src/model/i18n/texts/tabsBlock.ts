import type { TextTable } from "../textRow.ts"

export const tabsBlockTexts = {} as const satisfies TextTable
