/** The look of a row by the kind of its block. */
import type { ObjectPart } from "#model/blocks/block.ts"

export interface RowLayout {
  readonly row?: string
  /** Twice as high as the middle of the first line, so that what stands in it is level with that. */
  readonly marker: string
  readonly text?: string
  /** Of a row with one line, and of each further line: for rows that aren't drawn. */
  readonly height: number
  readonly line: number
}

const plain: RowLayout = { marker: "h-7", height: 28, line: 24 }

const layouts = {
  done: { ...plain, text: "row-done" },
  h1: { row: "pt-3", marker: "h-10", text: "heading-1", height: 52, line: 36 },
  h2: { row: "pt-2.5", marker: "h-9", text: "heading-2", height: 46, line: 32 },
  h3: { row: "pt-1.5", marker: "h-8", text: "heading-3", height: 38, line: 28 },
  h4: { row: "pt-1", marker: "h-7", text: "row-h4", height: 32, line: 24 },
  quote: { row: "row-boxed", marker: "h-6", text: "row-box row-quote", height: 38, line: 24 },
  callout: { row: "row-boxed", marker: "h-9", text: "row-box row-callout", height: 44, line: 24 },
  query: { ...plain, marker: "h-9", height: 36 },
  code: { row: "row-boxed", marker: "h-9.5", text: "row-box row-code", height: 46, line: 21 },
} satisfies Readonly<Record<string, RowLayout>>

/** In the parts of a note headings stand closer together. */
const smallerHeadings: Readonly<Record<string, keyof typeof layouts>> = { h2: "h3", h3: "h4" }

export const rowLayout = (kind: string | undefined, part: ObjectPart): RowLayout => {
  const name = (part !== "notes" && kind && smallerHeadings[kind]) || kind || ""
  return Object.hasOwn(layouts, name) ? layouts[name as keyof typeof layouts] : plain
}
