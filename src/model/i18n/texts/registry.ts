import type { TextTable } from "../textRow.ts"

export const registryTexts = {} as const satisfies TextTable
