/*
 * Closes a page while edits are still on their way to the database, and checks what later pages on
 * the same device make of them. Edits are dispatched to the outlines, and the pages that follow
 * restore what was left. In between, the rows are changed or a write is made to fail, so that
 * restoring meets a database that differs from the one the user typed against. Results are read
 * from the rows in the first test and from the shown outline in the second.
 */
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  createNote,
  line,
  openOn,
  settle,
  shows,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { startPage, testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, reopen } = testDevices()

/**
 * Sorts all rows by their own sort key, whatever their parent, and marks a line that has a parent
 * with "- ". Only the first piece of the content is compared.
 */
const linesOf = async ({ data }: TestClient, objectId: string) => {
  const { rows } = await data.dataStore.readBlocks({ objectId })
  return rows
    .sort((a, b) => (a.sort_key < b.sort_key ? -1 : 1))
    .map(({ content, parent_id }) => `${parent_id ? "- " : ""}${JSON.parse(content)[0]?.text}`)
}

test("what was typed in the last moment of a page is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept)
  const tree = await data.persistNewObject(
    note,
    ["a", "b", "c", "d", "e"].map(text => line(text)),
  )
  data.setTree(note.id, tree)
  const [a, b, c, d, e] = tree.children.get("__root__")!
  const target = { objectId: note.id }
  const write = (id: string, text: string) =>
    data.dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, target)
  write(a!, "a, being written")
  // Not awaited, so that the edits below come while this write is unfinished. Line `a` is then
  // changed a second time on top of it.
  const writing = data.flushSaves()
  for (const id of [a, b, c]) write(id!, "typed last")
  data.dispatch({ type: "delete", ids: [d!] }, undefined, target)
  data.dispatch({ type: "insertAfter", afterId: e!, blocks: [line("new")] }, undefined, target)
  client.closeTab()
  void writing

  // Another tab changes the note before the next page restores anything.
  const otherTab = await client.reopen()
  // Goes straight to the rows, past the outlines, so the change isn't an edit of this page.
  const update = (id: string, column: string, value: string) =>
    otherTab.data.syncDatabase.execute(`UPDATE blocks SET ${column} = ? WHERE id = ?`, [value, id])
  await update(b!, "parent_id", a!)
  await update(c!, "content", JSON.stringify(textToContent("changed since")))
  // Kept so that the same record can be put back after it has been restored.
  const [left] = otherTab.data.leftEdits.left()
  otherTab.kill()

  const next = await reopen(client)
  // The new text of `b` joins its move below `a`, as they touch different columns. For `c` both
  // changed the content, and the stored text stays. `d` is deleted, and the new line follows `e`.
  const expected = ["typed last", "- typed last", "changed since", "e", "new"]
  await waitUntil(async () => (await linesOf(next, note.id)).join() === expected.join())
  // The text that came too late is with the server, which keeps it as a version of its own.
  await waitUntil(() => {
    const [notice] = next.data.noticesStore.getState().items
    return notice?.code === "notices.conflict"
  })

  // A crash can bring back what was removed from local storage.
  const crashed = await next.reopen()
  crashed.data.leftEdits.keep(left!.value)
  crashed.kill()
  expect(await next.data.restoreUnsavedEdits(next.data.resumeCreation)).toEqual([])
})

test("a restored line that is deleted stays away, also when the restoring wasn't noted down", async () => {
  const client = await openDevice()
  const note = await createNote(client, "Plan", line("first"), line("second"))
  await openOn([client], note)
  const [first] = topBlocks(client, note) as [string]
  // The write never settles, so the text can reach the next page only through what was recorded
  // outside the database.
  client.data.dataStore.apply = () => new Promise(() => {})
  write(client, note, first, "typed last")
  client.closeTab()

  const next = await client.reopen()
  const { syncDatabase } = next.data
  // Only the insert of this one key fails. The restored lines themselves can still be written.
  await syncDatabase.execute(`CREATE TRIGGER full_disk BEFORE INSERT ON local_meta
    WHEN NEW.key = 'restored_edits' BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  await startPage(next)
  await next.data.takeUpLeftWork()
  await openOn([next], note)
  await shows(next, note, "typed last", "second")
  await syncDatabase.execute("DROP TRIGGER full_disk")
  next.data.dispatch({ type: "delete", ids: [first] }, undefined, { objectId: note })
  await settle(next)
  // Takes up the left work a second time, after the deletion. A record taken for new would bring
  // the first line back.
  await next.data.takeUpLeftWork()
  await shows(next, note, "second")
  await next.close()
})
