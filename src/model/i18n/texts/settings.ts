import type { TextTable } from "../textRow.ts"

export const settingsTexts = {} as const satisfies TextTable
