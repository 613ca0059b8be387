/*
 * Checks `offerTemplates` on an account whose page templates were deleted, then uploads a language
 * setting and expects the same four templates in English.
 */
import { expect, test } from "vitest"
import { openTestStore, SimulatedDevice } from "../../harness/simulatedDevice.ts"
import { offerTemplates } from "./officialTemplates.ts"

test("an account that had no templates gets them, and they follow its language", () => {
  const server = openTestStore()
  const { store, account } = server
  store.db.exec("DELETE FROM official_templates WHERE kind = 'template'")
  // Reads the table anew on each call. Page templates have `sort` 200 to 203, so the names come in
  // the order of `pageTemplates`.
  const names = () =>
    store.db
      .prepare("SELECT name FROM official_templates WHERE kind = 'template' ORDER BY sort")
      .pluck()
      .all()
  offerTemplates(store, account.id, "zh-TW")
  expect(names()).toEqual(["概念筆記", "目標與關鍵結果", "週記", "月記"])
  new SimulatedDevice(server, "a")
    .insert("user_settings", "language", {
      user_id: account.id,
      key: "prefs",
      item: "language",
      value: JSON.stringify("en"),
    })
    .upload()
  expect(names()).toEqual(["Concept note", "Objective and key results", "Week note", "Month note"])
  server.close()
})
