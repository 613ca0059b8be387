import type { TextTable } from "../textRow.ts"

export const sidebarUserTexts = {} as const satisfies TextTable
