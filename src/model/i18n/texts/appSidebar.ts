import type { TextTable } from "../textRow.ts"

export const appSidebarTexts = {} as const satisfies TextTable
