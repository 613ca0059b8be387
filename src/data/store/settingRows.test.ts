/*
 * Settings are tested here in two stages: first how a value is split into rows and joined again,
 * without a database, then how those rows are written into a real SQLite file in a temporary
 * folder. The database tests share that file, so rows stay from one test to the next. Uploads are
 * judged by the entries that a write leaves in `ps_crud`.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Schema } from "@powersync/common"
import { afterAll, beforeAll, expect, test } from "vitest"
import { rawTableStatements } from "#exchange/syncedTables.ts"
import { openLocalDatabase } from "../../../harness/nodeDatabase.ts"
import { metaStatements, schemaStatements } from "../schema/schemaStatements.ts"
import {
  joinSettingRows,
  readSetting,
  type SettingScope,
  splitSettingValue,
  writeSettingRows,
} from "./settingRows.ts"

const views = { a: { kind: "list" }, b: { kind: "board" } }
const layouts = { system: "wide", types: { c1: "tabs", c2: "list" } }
const history = [{ date: "2026-02-01", n: 1 }, { date: "2026-01-01", n: 2 }, { n: 3 }]
const themes = [{ id: "z", name: "Z" }, { name: "no id" }, { id: "a", name: "A" }]

// The rows are joined in reverse, so the order of a list must come from the rows themselves: the
// history is sorted by date, the themes by their stored `pos`. Entries without a date or an id get
// no row. "constructor" has no form of its own and must not find the one that every object
// inherits, so it lies whole in one row with an empty item.
test.each([
  ["views", views, ["a", "b"], views],
  ["views", ["not", "an object"], [], null],
  ["noteLayouts", layouts, ["system", "type:c1", "type:c2"], layouts],
  ["noteLayouts", { types: {} }, [], null],
  ["healthHistory", history, ["2026-02-01", "2026-01-01"], [history[1], history[0]]],
  ["userThemes", themes, ["z", "a"], [themes[0], themes[2]]],
  ["favorites", ["o2", "o1"], [""], ["o2", "o1"]],
  ["constructor", 1, [""], 1],
])("%s %j lies in the rows %j", (key, value, items, joined) => {
  const rows = splitSettingValue(key, JSON.stringify(value))
  expect(rows.map(row => row.item)).toEqual(items)
  const text = joinSettingRows(key, rows.toReversed())
  expect(text && JSON.parse(text)).toEqual(joined)
})

const folder = mkdtempSync(join(tmpdir(), "morvi-settings-"))
const schema = new Schema([])
schema.withRawTables(rawTableStatements)
const { database } = openLocalDatabase({ schema, folder, name: "settings.sqlite" })

beforeAll(async () => {
  for (const sql of [...metaStatements, ...schemaStatements]) await database.execute(sql)
})

afterAll(async () => {
  await database.close()
  rmSync(folder, { recursive: true })
})

test("only the items that changed are written and uploaded", async () => {
  const write = async (key: string, scope: SettingScope, value: unknown) => {
    // Empties the upload queue, so that the result holds only what this write adds.
    await database.execute("DELETE FROM ps_crud")
    await database.writeTransaction(tx =>
      writeSettingRows(tx, { key, scope, value: JSON.stringify(value), ownerId: "owner" }),
    )
    const queue = await database.getAll<{ data: string }>("SELECT data FROM ps_crud ORDER BY id")
    return queue.map(({ data }) => {
      const { op, type } = JSON.parse(data)
      return `${op} ${type}`
    })
  }
  expect(await write("views", "space", views)).toEqual(["PUT space_settings", "PUT space_settings"])
  expect(await write("views", "space", views)).toEqual([])
  // Against the stored rows `a` differs and `b` is gone, which makes one update and one deletion,
  // in that order.
  const next = { a: { kind: "table" } }
  expect(await write("views", "space", next)).toEqual([
    "PATCH space_settings",
    "DELETE space_settings",
  ])
  expect(await readSetting(database, "views", "space")).toBe(JSON.stringify(next))
  expect(await write("userThemes", "user", themes)).toHaveLength(2)
  // The views were written for the space, which has a table of its own, so the user has none.
  expect(await readSetting(database, "views", "user")).toBeNull()

  // The text is parsed before any row is touched, so the stored views stay as they were.
  const broken = database.writeTransaction(tx =>
    writeSettingRows(tx, { key: "views", scope: "space", value: "{", ownerId: "owner" }),
  )
  await expect(broken).rejects.toThrow(SyntaxError)
  expect(await readSetting(database, "views", "space")).toBe(JSON.stringify(next))
})

// The columns are the value the edit was made from, the stored one, the edited one, the time of a
// late write and the result. In the last case both sides changed `a`, and the late 3 loses to the
// stored 2, while the new `b` is still added.
test.each([
  ["what others added stays", { a: 1 }, { a: 1, b: 1 }, { a: 2 }, undefined, { a: 2, b: 1 }],
  [
    "and what they removed stays away",
    { a: 1, b: 1 },
    { a: 1 },
    { a: 2, b: 1 },
    undefined,
    { a: 2 },
  ],
  ["of two changes the later one holds", { a: 1 }, { a: 2 }, { a: 3 }, undefined, { a: 3 }],
  ["a late one comes from before", { a: 1 }, { a: 2 }, { a: 3, b: 1 }, 1, { a: 2, b: 1 }],
])(
  "an edit of a setting that has changed since: %s",
  async (_, seen, stored, edited, late, all) => {
    const views = { key: "views", scope: "space", ownerId: "owner" } as const
    const [value, before, now] = [edited, seen, stored].map(each => JSON.stringify(each))
    await database.writeTransaction(async tx => {
      // Written without `seen`, this replaces whatever the case before has left.
      await writeSettingRows(tx, { ...views, value: now! })
      await writeSettingRows(tx, { ...views, value: value!, seen: before!, ...(late && { late }) })
    })
    expect(JSON.parse((await readSetting(database, "views", "space"))!)).toEqual(all)
  },
)
