import type { TextTable } from "../textRow.ts"

export const schemaTexts = {} as const satisfies TextTable
