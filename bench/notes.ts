/*
 * Times how long a reopened client takes to open a note of 5000 blocks, and how long a refresh
 * then takes to find the client's own edit. A first client writes five such notes, waits until
 * they are uploaded and their bodies synced, and is killed. Its successor opens each note once,
 * then edits a block of the first note in ten rounds. The second figure is a ratio of the two
 * medians, so the speed of the machine weighs less in it.
 */
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import { createAccount, openClient, type TestClient } from "../harness/testClient.ts"
import { startTestServer } from "../harness/testServer.ts"
import { waitUntil } from "../harness/waitUntil.ts"
import { stressOutline } from "../src/data/open/memoryContent.ts"
import { elapsed, type Figure, median } from "./figure.ts"

const blocks = 5000

const startPage = async ({ data }: TestClient) => {
  data.setObjects((await data.dataStore.listObjects()).objects.map(data.objectFromRow))
  data.setSaveState("saved")
  data.watchTreeChanges()
}

const uploaded = ({ data }: TestClient) =>
  waitUntil(async () => (await data.pendingChangeCount()) === 0, "the upload", 60_000)

export const run = async (): Promise<Figure[]> => {
  const server = await startTestServer({ place: "own process" })
  let client = await openClient(server, await createAccount(server, "Bench notes"))
  try {
    await startPage(client)
    const notes = Array.from({ length: 5 }, (_, index) =>
      client.data.newObjectRecord(`Long note ${index}`, classIds.concept),
    )
    for (const note of notes) {
      await client.data.persistNewObject(note, stressOutline(blocks))
      await client.data.openNote(note.id)
    }
    // Both waits come before the kill: otherwise the second client would be timed while it still
    // uploads or fetches bodies.
    await uploaded(client)
    for (const { id } of notes) {
      await waitUntil(() => client.data.bodyStreamHasSynced(id), "the body", 60_000)
    }
    client.kill()

    client = await client.reopen()
    await startPage(client)
    const { data } = client
    const opens: number[] = []
    for (const { id } of notes) opens.push(await elapsed(() => data.openNote(id)))

    // Everything is looked at once; from then on only what changes.
    const refresh = () => elapsed(() => data.refreshTables(new Set(["blocks"])))
    await refresh()
    const echoes: number[] = []
    const objectId = notes[0]!.id
    const [id = ""] = data.outlineStore.getState().trees.get(objectId)!.blocks.keys()
    for (let round = 0; round < 10; round++) {
      const content = textToContent(`typed ${round}`)
      data.dispatch({ type: "setContent", id, content }, undefined, { objectId })
      await data.flushSaves()
      // Each round gives two times, one right after the local save and one after the upload and a
      // short rest, so the median is taken over 20.
      echoes.push(await refresh())
      await uploaded(client)
      await pause(100)
      echoes.push(await refresh())
    }
    // If opening takes 120 ms and a refresh 30 ms, the second figure is 0.25.
    const opened = median(opens)
    return [
      { name: `a note of ${blocks} blocks, opened`, value: opened, unit: "ms", limit: 150 },
      {
        name: "finding one's own edit in the database, against that",
        value: median(echoes) / opened,
        unit: "×",
        limit: 0.5,
      },
    ]
  } finally {
    await client.close()
    await server.close()
  }
}
