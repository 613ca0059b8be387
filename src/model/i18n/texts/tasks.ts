import type { TextTable } from "../textRow.ts"

export const tasksTexts = {} as const satisfies TextTable
