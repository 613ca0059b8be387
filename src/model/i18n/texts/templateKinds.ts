import type { TextTable } from "../textRow.ts"

export const templateKindsTexts = {} as const satisfies TextTable
