/*
 * Defines the four heading rows with their layout, label and handle. Two of them also name a
 * smaller partLayout.
 */
import type { RowKind, RowLayout } from "../rowKind.ts"
import "./heading.css"

/**
 * With satisfies the entries are checked as RowLayout but the exact keys remain, so a layout that
 * doesn't exist is a type error.
 */
const layouts = {
  h1: { row: "pt-3", marker: "h-10", text: "heading-1", height: 52, line: 36 },
  h2: { row: "pt-2.5", marker: "h-9", text: "heading-2", height: 46, line: 32 },
  h3: { row: "pt-1.5", marker: "h-8", text: "heading-3", height: 38, line: 28 },
  h4: { row: "pt-1", marker: "h-7", text: "row-h4", height: 32, line: 24 },
} satisfies Record<string, RowLayout>

export const h1: RowKind = { layout: layouts.h1, label: "H1", hasHandle: true }
export const h2: RowKind = {
  layout: layouts.h2,
  partLayout: layouts.h3,
  label: "H2",
  hasHandle: true,
}
export const h3: RowKind = {
  layout: layouts.h3,
  partLayout: layouts.h4,
  label: "H3",
  hasHandle: true,
}
export const h4: RowKind = { layout: layouts.h4, label: "H4", hasHandle: true }
