import type { TextTable } from "../textRow.ts"

export const crashTexts = {} as const satisfies TextTable
