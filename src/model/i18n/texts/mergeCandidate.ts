import type { TextTable } from "../textRow.ts"

export const mergeCandidateTexts = {} as const satisfies TextTable
