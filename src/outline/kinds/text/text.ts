import type { RowKind } from "../rowKind.ts"

export const text: RowKind = { hasHandle: true }

/** One writes it as text, before it becomes a task. */
export const task: RowKind = { hasHandle: true }
