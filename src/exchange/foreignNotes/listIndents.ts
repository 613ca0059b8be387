/**
 * Indents lists as Markdown wants it. To people, an item that stands further right than the one above it is
 * below that one. Markdown asks that it begins where the text above begins: three blanks below "1.".
 */

interface OpenItem {
  /** The column of the item's marker, and that of its text, as they are written. */
  readonly marker: number
  readonly text: number
  /** The column of its text, as Markdown has to read it. */
  readonly newText: number
}

const itemStart = /^([-*+]|\d{1,9}[.)])(?:([ \t]+)(?=\S)|[ \t]*$)/
const divider = /^(?:(?:-[ \t]*){3,}|(?:\*[ \t]*){3,})$/
/** Other lines go on with the paragraph above, wherever they begin. */
const blockStart = /^(?:#{1,6}(?:\s|$)|>|`{3}|~{3}|\|)/
const fenceStart = /^(`{3,}|~{3,})[^`]*$/

/** The column behind some blanks. A tab leads to the next multiple of four. */
const columnAfter = (column: number, blanks: string): number => {
  let after = column
  for (const blank of blanks) after += blank === "\t" ? 4 - (after % 4) : 1
  return after
}

/** Indented by this much, a line is code. */
const codeColumns = 4

/** The column at which an item's text begins. Many blanks belong to code that the item begins with. */
const textColumn = (markerEnd: number, blanks: string): number => {
  const column = columnAfter(markerEnd, blanks)
  return blanks === "" || column - markerEnd > codeColumns ? markerEnd + 1 : column
}

const shiftOf = (item: OpenItem | undefined): number => (item ? item.newText - item.text : 0)

/** Stands for a blank that belongs to the text. Readers drop others at the start of a line. */
export const keptBlank = "\uFDD0"

/** In plain texts there is no code, and blanks before a line that begins no item are kept. */
export const withNestedLists = (markdown: string, isPlain: boolean): string => {
  const open: OpenItem[] = []
  let isBelowBlank = true
  /** The fence that ends the code in which the line is. */
  let fence: string | null = null
  const lines = markdown.split("\n").map(line => {
    const text = line.trimStart()
    if (!text) {
      isBelowBlank = true
      return line
    }
    const column = columnAfter(0, line.slice(0, line.length - text.length))
    const moved = (shift: number): string =>
      shift === 0 ? line : " ".repeat(Math.max(0, column + shift)) + text
    const asText = (item: OpenItem | undefined): string => {
      if (!isPlain) return moved(shiftOf(item))
      const [own, above] = [column - (item?.text ?? 0), item?.newText ?? 0]
      return own > 0 ? " ".repeat(above) + keptBlank.repeat(own) + text : line
    }
    if (fence !== null) {
      if (text.startsWith(fence) && !text.replaceAll(fence[0]!, "").trim()) fence = null
      return moved(shiftOf(open.at(-1)))
    }
    const [start, marker = "", blanks = ""] = divider.test(text) ? [] : (itemStart.exec(text) ?? [])
    const isFirst = open.length === 0
    if (start !== undefined && !(isFirst && column >= codeColumns)) {
      while (open.length > 0 && open.at(-1)!.marker >= column) open.pop()
      const above = open.at(-1)
      const shift = above ? above.newText - column : 0
      const end = column + marker.length
      const newText = textColumn(end + shift, blanks)
      open.push({ marker: column, text: textColumn(end, blanks), newText })
      isBelowBlank = false
      fence = isPlain ? null : (fenceStart.exec(text.slice(start.length))?.[1] ?? null)
      return moved(shift)
    }
    if (isBelowBlank || start !== undefined || blockStart.test(text) || divider.test(text)) {
      while (open.length > 0 && open.at(-1)!.text > column) open.pop()
    }
    isBelowBlank = false
    fence = isPlain ? null : (fenceStart.exec(text)?.[1] ?? null)
    return asText(open.at(-1))
  })
  return lines.join("\n")
}
