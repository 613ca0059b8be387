import type { TextTable } from "../textRow.ts"

export const tidyHeadingsTexts = {} as const satisfies TextTable
