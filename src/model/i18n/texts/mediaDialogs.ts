import type { TextTable } from "../textRow.ts"

export const mediaDialogsTexts = {} as const satisfies TextTable
