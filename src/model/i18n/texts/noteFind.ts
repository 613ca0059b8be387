import type { TextTable } from "../textRow.ts"

export const noteFindTexts = {} as const satisfies TextTable
