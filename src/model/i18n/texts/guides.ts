import type { TextTable } from "../textRow.ts"

export const guidesTexts = {} as const satisfies TextTable
