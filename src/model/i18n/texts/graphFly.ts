import type { TextTable } from "../textRow.ts"

export const graphFlyTexts = {} as const satisfies TextTable
