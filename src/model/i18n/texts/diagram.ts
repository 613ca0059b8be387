import type { TextTable } from "../textRow.ts"

export const diagramTexts = {} as const satisfies TextTable
