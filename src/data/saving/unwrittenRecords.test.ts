import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, reopen } = testDevices()

test("a rename in the last moment of a page is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept, { icon: "🌱" })
  await data.persistNewObject(note)
  void data.updateObjectFields(note.id, { title: "Plans", properties: { icon: "🌲" } })
  void data.updateObjectFields(note.id, { title: "Plans for spring" })
  client.closeTab()

  // Another tab changes the note before the next page takes anything up.
  const otherTab = await client.reopen()
  await otherTab.data.syncDatabase.execute(
    `UPDATE objects SET properties = json_set(properties, '$.icon', '🌳') WHERE id = ?`,
    [note.id],
  )
  otherTab.kill()

  const next = await reopen(client)
  await waitUntil(async () => {
    const { title, icon } = await next.data.syncDatabase.get<{ title: string; icon: string }>(
      "SELECT title, properties ->> '$.icon' AS icon FROM objects WHERE id = ?",
      [note.id],
    )
    return title === "Plans for spring" && icon === "🌳"
  })
  expect(next.data.takeUnwrittenRecords()).toEqual({ changes: [], overtaken: [] })
})
