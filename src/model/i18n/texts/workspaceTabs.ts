import type { TextTable } from "../textRow.ts"

export const workspaceTabsTexts = {} as const satisfies TextTable
