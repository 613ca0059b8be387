import type { TextTable } from "../textRow.ts"

export const themeMenuTexts = {} as const satisfies TextTable
