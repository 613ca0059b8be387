import type { TextTable } from "../textRow.ts"

export const objectLinkTexts = {} as const satisfies TextTable
