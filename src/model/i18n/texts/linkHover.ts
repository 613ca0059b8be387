import type { TextTable } from "../textRow.ts"

export const linkHoverTexts = {} as const satisfies TextTable
