import type { TextTable } from "../textRow.ts"

export const changelogTexts = {} as const satisfies TextTable
