import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openStore } from "./openStore.ts"

test("a database of an earlier version gets the columns that have come since", () => {
  const folder = mkdtempSync(join(tmpdir(), "morvi-store-"))
  const row = { id: "t", name: "Template", user_id: "u" }
  const old = openStore(folder)
  old.writeRow("official_templates", row)
  old.db.exec("ALTER TABLE official_templates DROP COLUMN user_id")
  old.close()

  const store = openStore(folder)
  expect(store.readRow("official_templates", "t")).toMatchObject({
    name: "Template",
    user_id: null,
  })
  store.writeRow("official_templates", row)
  expect(store.readRow("official_templates", "t")).toMatchObject(row)
  store.close()
  rmSync(folder, { recursive: true })
})
