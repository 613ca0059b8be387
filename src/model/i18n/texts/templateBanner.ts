import type { TextTable } from "../textRow.ts"

export const templateBannerTexts = {} as const satisfies TextTable
