import type { TextTable } from "../textRow.ts"

export const desktopAppTexts = {} as const satisfies TextTable
