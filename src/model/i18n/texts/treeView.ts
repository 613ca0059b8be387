import type { TextTable } from "../textRow.ts"

export const treeViewTexts = {} as const satisfies TextTable
