import type { TextTable } from "../textRow.ts"

export const graphViewTexts = {} as const satisfies TextTable
