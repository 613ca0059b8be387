import type { TextTable } from "../textRow.ts"

export const accessTexts = {} as const satisfies TextTable
