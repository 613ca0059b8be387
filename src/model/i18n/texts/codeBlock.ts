import type { TextTable } from "../textRow.ts"

export const codeBlockTexts = {} as const satisfies TextTable
