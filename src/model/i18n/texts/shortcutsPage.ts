import type { TextTable } from "../textRow.ts"

export const shortcutsPageTexts = {} as const satisfies TextTable
