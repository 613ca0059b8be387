import type { TextTable } from "../textRow.ts"

export const tagsTexts = {} as const satisfies TextTable
