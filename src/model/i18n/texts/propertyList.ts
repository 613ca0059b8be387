import type { TextTable } from "../textRow.ts"

export const propertyListTexts = {} as const satisfies TextTable
