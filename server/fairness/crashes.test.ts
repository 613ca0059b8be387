/*
 * Opens the same folder again and again, as a restarted server would, and checks which work may
 * begin after each kind of end.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openStore, type Store } from "../store/openStore.ts"
import { isGivenUp, pauseRunning, whileRunning } from "./crashes.ts"

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "morvi-crashes-"))
})
afterAll(() => rmSync(folder, { recursive: true }))

test("only what was running at two crashes is given up, and its owner can let it run again", () => {
  const started = openStore(folder)
  started.writeRow("export_jobs", { id: "work", user_id: "ann", status: "running" })
  started.db.exec("INSERT INTO running_work (id, is_running, crashes) VALUES ('cancelled', 0, 1)")
  started.close()
  // Work that never settles leaves its row as `end` left it: still marked as running after a
  // crash.
  const endless = () => new Promise<never>(() => {})
  /** Whether the work is given up after each start of the server. */
  const startsAfter = (...ends: ((store: Store) => void)[]) =>
    ends.map(end => {
      const store = openStore(folder)
      const isLeft = isGivenUp(store, "work")
      void whileRunning(store, "work", endless)
      end(store)
      store.close()
      return isLeft
    })
  const crash = () => {}
  // The first crash counts 1, the orderly end adds nothing, and the next crash makes 2, so the
  // fourth start gives the work up. That deletes its row, and the fifth start sees a count of 1.
  expect(startsAfter(crash, pauseRunning, crash, crash, crash)).toEqual([
    ...[false, false, false, true, false],
  ])
  const last = openStore(folder)
  expect(last.db.prepare("SELECT id FROM running_work").pluck().all()).toEqual(["work"])
  last.close()
})
