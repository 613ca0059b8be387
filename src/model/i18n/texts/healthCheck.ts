import type { TextTable } from "../textRow.ts"

export const healthCheckTexts = {} as const satisfies TextTable
