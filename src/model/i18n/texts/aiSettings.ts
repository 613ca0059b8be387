import type { TextTable } from "../textRow.ts"

export const aiSettingsTexts = {} as const satisfies TextTable
