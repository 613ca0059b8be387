import type { BlockSpec } from "../src/model/blocks/block.ts"

interface Row {
  text: string
  depth: number
}

/** Computes what an outline of simple lines must look like after pressing keys in it. */
export class OutlineModel {
  rows: Row[]
  row = 0
  offset = 0

  constructor(lines: readonly string[]) {
    this.rows = lines.map(text => ({ text, depth: 0 }))
  }

  get #here(): Row {
    return this.rows[this.row]!
  }

  /** The first row after all children of the given one. */
  #endOf(row: number): number {
    const { depth } = this.rows[row]!
    const end = this.rows.findIndex((other, index) => index > row && other.depth <= depth)
    return end < 0 ? this.rows.length : end
  }

  #goTo(row: number, offset: number): void {
    this.row = row
    this.offset = offset
  }

  type(text: string): void {
    const here = this.#here
    here.text = here.text.slice(0, this.offset) + text + here.text.slice(this.offset)
    this.offset += text.length
  }

  enter(): void {
    const { text, depth } = this.#here
    const hasChildren = this.#endOf(this.row) > this.row + 1
    if (!text && depth && !hasChildren) {
      this.outdent()
      return
    }
    const isAbove = this.offset === 0 && text !== ""
    if (isAbove) this.rows.splice(this.row, 0, { text: "", depth })
    else {
      this.#here.text = text.slice(0, this.offset)
      const after = { text: text.slice(this.offset), depth: hasChildren ? depth + 1 : depth }
      this.rows.splice(this.row + 1, 0, after)
    }
    this.#goTo(this.row + 1, 0)
  }

  backspace(): void {
    const { text, depth } = this.#here
    if (this.offset) {
      this.#here.text = text.slice(0, this.offset - 1) + text.slice(this.offset)
      this.offset--
      return
    }
    const target = this.rows[this.row - 1]
    if (!target) return
    if (text && !target.text && target.depth >= depth) {
      this.rows.splice(this.row - 1, 1)
      this.#goTo(this.row - 1, 0)
      return
    }
    for (const child of this.rows.slice(this.row + 1, this.#endOf(this.row))) {
      child.depth += target.depth - depth
    }
    this.rows.splice(this.row, 1)
    this.#goTo(this.row - 1, target.text.length)
    target.text += text
  }

  indent(): void {
    const { depth } = this.#here
    if (!this.row || this.rows[this.row - 1]!.depth < depth) return
    for (const row of this.rows.slice(this.row, this.#endOf(this.row))) row.depth++
  }

  /**
   * The order of the lines stays the same, so the following siblings become children of the moved
   * line.
   */
  outdent(): void {
    if (!this.#here.depth) return
    for (const row of this.rows.slice(this.row, this.#endOf(this.row))) row.depth--
  }

  left(): void {
    if (this.offset) this.offset--
    else if (this.row) this.#goTo(this.row - 1, this.rows[this.row - 1]!.text.length)
  }

  right(): void {
    if (this.offset < this.#here.text.length) this.offset++
    else if (this.row < this.rows.length - 1) this.#goTo(this.row + 1, 0)
  }

  /** Moves by an arrow key up or down, and then to the end of the line. */
  endOfLine(step: -1 | 0 | 1): void {
    const row = Math.min(Math.max(this.row + step, 0), this.rows.length - 1)
    this.#goTo(row, this.rows[row]!.text.length)
  }

  draw(): string[] {
    return this.rows.map(({ text, depth }) => "  ".repeat(depth) + text)
  }
}

/** Draws the stored outline in the same form. */
export const drawSpecs = (specs: readonly BlockSpec[], depth = 0): string[] =>
  specs.flatMap(({ content, children = [] }) => [
    "  ".repeat(depth) + content.map(node => (node.type === "text" ? node.text : "?")).join(""),
    ...drawSpecs(children, depth + 1),
  ])
