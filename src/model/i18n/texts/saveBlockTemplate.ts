import type { TextTable } from "../textRow.ts"

export const saveBlockTemplateTexts = {} as const satisfies TextTable
