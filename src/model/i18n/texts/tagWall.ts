import type { TextTable } from "../textRow.ts"

export const tagWallTexts = {} as const satisfies TextTable
