import type { TextTable } from "../textRow.ts"

export const objectTypesTexts = {} as const satisfies TextTable
