import type { TextTable } from "../textRow.ts"

export const blockRowTexts = {} as const satisfies TextTable
