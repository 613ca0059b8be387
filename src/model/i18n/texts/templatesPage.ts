import type { TextTable } from "../textRow.ts"

export const templatesPageTexts = {} as const satisfies TextTable
