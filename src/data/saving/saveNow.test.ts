/*
 * Checks that `saveNow` reports `saved` truthfully and that what it saved is there after the page
 * is killed. The device is offline throughout, so the reopened page can only have its data from
 * the local database. The steps build on each other: creation, a good save, a failed one, a
 * repeated one, then the restart.
 */
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice, reopen } = testDevices()

/**
 * Reads the stored rows and not the outline in memory, so unsaved text doesn't show up.
 */
const textsOf = async ({ data }: TestClient, objectId: string) => {
  const { rows } = await data.dataStore.readBlocks({ objectId })
  return rows.map(({ content }) => JSON.parse(content)[0]?.text)
}

test("what was saved outlives the page, and what was not is not said to be", async () => {
  const client = await openDevice()
  client.goOffline()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept)
  // The note is renamed and written in while it is being created.
  const creation = data.persistNewObject(note, [{ content: textToContent("pasted") }])
  // Started before the creation has been awaited, so the two overlap.
  const renaming = data.updateObjectFields(note.id, { title: "Plan B" })
  const tree = await creation
  data.setTree(note.id, tree)
  const [blockId] = tree.blocks.keys()
  const writeText = (text: string) =>
    data.dispatch({ type: "setContent", id: blockId!, content: textToContent(text) }, undefined, {
      objectId: note.id,
    })
  writeText("typed")
  expect(data.hasUnsavedWork()).toBe(true)
  expect(await data.saveNow()).toMatchObject({ saved: true })
  expect(await renaming).toBe(true)

  const { apply } = data.dataStore
  data.dataStore.apply = async () => {
    throw new Error("disk full")
  }
  writeText("typed on a full disk")
  expect(await data.saveNow()).toMatchObject({ saved: false })
  data.dataStore.apply = apply
  // No new edit is needed: the failed text has gone back to the waiting lines and is written now.
  expect(await data.saveNow()).toMatchObject({ saved: true })

  client.kill()
  const next = await reopen(client)
  expect(await textsOf(next, note.id)).toEqual(["typed on a full disk"])
  expect(next.data.outlineStore.getState().objects.get(note.id)?.title).toBe("Plan B")
})
