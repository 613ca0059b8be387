import type { TextTable } from "../textRow.ts"

export const calloutTexts = {} as const satisfies TextTable
