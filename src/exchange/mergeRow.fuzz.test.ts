/*
 * Merges random pairs of edits and checks rules that must hold for each pair, so that no expected
 * rows have to be written down. For each seed a writer picks a base row with edits that fit it,
 * and two sides edit that base without knowing of each other. Both orders are merged, and the
 * words of the sides are looked up in what the merged row shows and in what was set aside.
 */
import { expect, test } from "vitest"
import { createRandom, type Random } from "../../harness/random.ts"
import { mergeRow, textColumns } from "./mergeRow.ts"

type Row = Readonly<Record<string, string | null>>
/**
 * Returns a new row and leaves the given one as it is, since both sides start from the same base.
 */
type Edit = (row: Row) => Row

/** Each word is written only once, so that it can be found again. */
const createWriter = ({ pick, below }: Random) => {
  let count = 0
  const word = () => `<${++count}>`
  const text = () => JSON.stringify([{ type: "text", text: word() }])
  const cell = () => (below(3) === 0 ? [] : [{ type: "text", text: word() }])
  const tableOf = (cells: readonly unknown[][]) => ({
    kind: "table",
    props: JSON.stringify({ cells }),
    content: JSON.stringify(cells.flat(2)),
  })
  const newTable = () => tableOf([1, 2, 3].map(() => [cell(), cell()]))
  const editTable: Edit = row => {
    const cells: unknown[][] = JSON.parse(row.props!).cells
    const line = pick(cells)
    // The cells were just parsed from the row's JSON, so changing them in place can't reach the
    // base.
    const changes = [
      () => cells.splice(below(cells.length), 0, line.map(cell)),
      () => cells.map(each => each.splice(1, 0, cell())),
      () => line.splice(below(line.length), 1, cell()),
    ]
    pick(changes)()
    return { ...row, ...tableOf(cells) }
  }
  const write: Edit = row => (row.kind === "table" ? editTable(row) : { ...row, content: text() })
  const lineEdits: readonly Edit[] = [
    write,
    write,
    row => ({ ...row, sort_key: `a${below(9)}` }),
    row => ({ ...row, parent_id: pick([null, "x", "y"]), sort_key: `a${below(9)}` }),
    row =>
      row.kind === "table"
        ? { ...row, kind: null, props: null, content: text() }
        : {
            ...row,
            ...pick<Row>([
              { kind: pick(["todo", "done", "h2", null]), props: null },
              { kind: "image", props: JSON.stringify({ name: word() }) },
              { kind: "divider", props: null, content: "[]" },
              newTable(),
            ]),
          },
  ]
  const editProperties: Edit = row => {
    const properties = JSON.parse(row.properties!)
    const name = pick(["due", "size", "constructor", "__proto__"])
    // The computed name makes even `__proto__` an own member, which a plain assignment wouldn't
    // do.
    const value = { tags: [...properties.tags, word()], [name]: word() }
    // Keeps only the tags, only the named property, or both. In `fromEntries` a later entry
    // replaces an earlier one of the same name.
    const changed = Object.entries(value).slice(...pick([[0, 1], [1], [0]]))
    const entries = [...Object.entries(properties), ...changed]
    return { ...row, properties: JSON.stringify(Object.fromEntries(entries)) }
  }
  const place = { object_id: "note", part: "notes", parent_id: null, sort_key: "a5" }
  return {
    ...pick<{ base: Row; edits: readonly Edit[] }>([
      { base: { ...place, kind: null, content: text(), props: null }, edits: lineEdits },
      { base: { ...place, ...newTable() }, edits: lineEdits },
      {
        base: { title: word(), properties: JSON.stringify({ tags: [word()], due: word() }) },
        edits: [row => ({ ...row, title: word() }), editProperties],
      },
    ]),
  }
}

/** The visible parts of a row. A table shows its cells, and a divider no text. */
const shownOf = ({ kind, content, ...row }: Row): unknown =>
  kind === "table"
    ? row
    : kind === "divider"
      ? null
      : kind === "image"
        ? [content, row]
        : [content, row.title, row.properties]

/**
 * Escaping leaves angle brackets alone, so words are also found in JSON inside JSON. Without a
 * match the set is made from null and is empty.
 */
const wordsOf = (value: unknown): readonly string[] =>
  [...new Set(JSON.stringify(value).match(/<\d+>/g))].sort()

test("no word of two edits is lost, in whatever order and however often they come", () => {
  for (let seed = 1; seed <= 4000; seed++) {
    const random = createRandom(seed)
    const { base, edits } = createWriter(random)
    const edit = () => random.pick(edits)(random.pick(edits)(base))
    const sides = [edit(), edit()] as const
    const merges = [sides, sides.toReversed() as [Row, Row]].map(([yielding, winning]) => {
      const merged = mergeRow(base, yielding, winning)
      const found = new Set(wordsOf([shownOf(merged.row), merged.aside]))
      const old = wordsOf(base)
      // Counts what a side shows in the end: a word that its own second edit has hidden again
      // can't be lost.
      const written = sides.flatMap(side => wordsOf(shownOf(side)))
      const lost = written.filter(word => !old.includes(word) && !found.has(word))
      expect(lost, `lost of ${seed}`).toEqual([])
      // If a side has only moved a line, none of its text may be set aside.
      const isWritten = textColumns.some(column => yielding[column] !== base[column])
      const isAside = textColumns.some(column => column in merged.aside)
      expect(isAside && !isWritten, `set aside for nothing by ${seed}`).toBe(false)
      // An edit that arrives again after the merge must not change which words are shown.
      for (const side of sides) {
        const { row } = mergeRow(base, side, merged.row)
        expect(wordsOf(shownOf(row)), `again ${seed}`).toEqual(wordsOf(shownOf(merged.row)))
      }
      return merged
    })
    // Where something was set aside, the row depends on who wins, so the orders are compared only
    // if both merges kept everything.
    if (merges.some(({ aside }) => Object.keys(aside).length > 0)) continue
    const [one, other] = merges.map(({ row }) => wordsOf(shownOf(row)))
    expect(one, `order of ${seed}`).toEqual(other)
  }
})
