import type { TextTable } from "../textRow.ts"

export const sessionGuardTexts = {} as const satisfies TextTable
