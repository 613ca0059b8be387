import type { TextTable } from "../textRow.ts"

export const loadableTexts = {} as const satisfies TextTable
