import type { TextTable } from "../textRow.ts"

export const assetUploadTexts = {} as const satisfies TextTable
