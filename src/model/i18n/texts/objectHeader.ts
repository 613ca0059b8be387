import type { TextTable } from "../textRow.ts"

export const objectHeaderTexts = {} as const satisfies TextTable
