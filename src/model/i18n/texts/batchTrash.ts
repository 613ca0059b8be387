import type { TextTable } from "../textRow.ts"

export const batchTrashTexts = {} as const satisfies TextTable
