import type { TextTable } from "../textRow.ts"

export const trashBannerTexts = {} as const satisfies TextTable
