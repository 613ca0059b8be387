import type { TextTable } from "../textRow.ts"

export const sigmaCanvasTexts = {} as const satisfies TextTable
