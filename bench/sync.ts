/*
 * Measures sync against a real test server: a device's first download, the way of one change
 * between two devices, the answer to a new subscription, and the upload after an offline hour. Two
 * accounts are seeded in the server's store before it restarts in its own process. The
 * measurements then run in turn, so none takes time from another.
 */
import { pause } from "#shared/lib/pause.ts"
import { openLocalDatabase, openMemoryDatabase } from "../harness/nodeDatabase.ts"
import { createNote, line, openOn, settle, topBlocks, write } from "../harness/openNotes.ts"
import { createAccount, openClient, type TestAccount } from "../harness/testClient.ts"
import { startPage } from "../harness/testDevices.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { elapsed, type Figure, median } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"

/** From a new device to the whole space on it. */
const firstSync = async (server: TestServer, account: TestAccount) => {
  // Counts from opening the client until openClient answers; closing it is not part of the time.
  const measure = async (openDatabase: typeof openMemoryDatabase) => {
    const start = performance.now()
    const client = await openClient(server, account, { openDatabase })
    const ms = performance.now() - start
    await client.close()
    return ms
  }
  // This first round is a warm-up and its time is dropped, so that neither of the two that count
  // pays for first-time work.
  await measure(openMemoryDatabase)
  const inMemory = await measure(openMemoryDatabase)
  const onDisk = await measure(openLocalDatabase)
  return { inMemory, onDisk }
}

/** From a title written on one device to the same on another. */
const titleLatency = async (server: TestServer, account: TestAccount) => {
  const [a, b] = await Promise.all([openClient(server, account), openClient(server, account)])
  const note = await a.data.syncDatabase.get<{ id: string }>("SELECT id FROM objects LIMIT 1")
  const times: number[] = []
  for (let i = 0; i < 30; i++) {
    const title = `Written at ${i}`
    // The listener is set up before the write, so a quick arrival cannot be missed.
    const arrived = new Promise<void>(resolve => {
      const stop = b.data.syncDatabase.onChange(
        {
          onChange: async () => {
            const found = "SELECT 1 FROM objects WHERE title = ?"
            // A change to the table may be about another row, so the title itself is looked up. It
            // differs in each round, so an earlier one cannot end the wait.
            if (!(await b.data.syncDatabase.getOptional(found, [title]))) return
            stop()
            resolve()
          },
        },
        { tables: ["objects"], throttleMs: 0 },
      )
    })
    times.push(
      await elapsed(async () => {
        await a.data.syncDatabase.execute("UPDATE objects SET title = ? WHERE id = ?", [
          title,
          note.id,
        ])
        await arrived
      }),
    )
    // Gives the devices a moment to come to rest before the next title.
    await pause(50)
  }
  await Promise.all([a.close(), b.close()])
  return median(times)
}

/** How long the server takes to answer a device that has all and now opens one more note. */
const subscriptionAnswer = async (server: TestServer, { cookie }: TestAccount) => {
  const tokenAnswer = await fetch(`${server.url}/api/auth/powersync/token`, { headers: { cookie } })
  const { token, endpoint } = (await tokenAnswer.json()) as { token: string; endpoint: string }

  /** What comes up to this text. */
  const streamUntil = async (end: string, buckets: { name: string; after: string }[]) => {
    // The answer is a stream that need not end by itself, so reading stops at the wanted text and
    // the abort lets go of the connection.
    const abort = new AbortController()
    // The random object_id makes each request a subscription to a note not asked for before.
    const response = await fetch(`${endpoint}/sync/stream`, {
      method: "POST",
      headers: { authorization: `Token ${token}` },
      signal: abort.signal,
      body: JSON.stringify({
        buckets,
        streams: {
          include_defaults: true,
          subscriptions: [
            { stream: "object_body", parameters: { object_id: crypto.randomUUID() } },
          ],
        },
      }),
    })
    let text = ""
    const decoder = new TextDecoder()
    for await (const chunk of response.body!) {
      // With `stream: true` a character cut in two by a chunk border is held back until its other
      // bytes come.
      text += decoder.decode(chunk as Uint8Array, { stream: true })
      if (text.includes(end)) break
    }
    abort.abort()
    return text
  }

  // The stream is one JSON value per line. A chunk may hold more than the first line, hence the
  // split.
  const [first = ""] = (await streamUntil("\n", [])).split("\n", 1)
  const { checkpoint } = JSON.parse(first) as {
    checkpoint: { last_op_id: string; buckets: { bucket: string }[] }
  }
  // Claiming every bucket up to the last operation plays a device that has it all. The server then
  // need not send the old rows again, which would drown the time of the answer.
  const known = checkpoint.buckets.map(({ bucket }) => ({
    name: bucket,
    after: checkpoint.last_op_id,
  }))
  const times: number[] = []
  for (let i = 0; i < 50; i++)
    times.push(await elapsed(() => streamUntil('"checkpoint_complete"', known)))
  return median(times)
}

/**
 * 300 lines of twelve seconds make 3,600 seconds, the hour.
 */
const lines = 300
const wordsOfLine = 12

/**
 * From the network's return until the server has an hour of writing: a line every twelve seconds, saved
 * each second. The way there and back takes 80 ms.
 */
const offlineHour = async (server: TestServer, account: TestAccount) => {
  const client = await openClient(server, account)
  const { data, network } = client
  await startPage(client)
  const note = await createNote(client, "On the way", line(""))
  await openOn([client], note)
  await settle(client)
  // Only after the note has settled, so that the pending changes are those of the offline hour and
  // not the note's own creation.
  client.goOffline()
  for (let at = 0; at < lines; at++) {
    // The last block is read anew, so lines are added at the end in order.
    const afterId = topBlocks(client, note).at(-1)!
    data.dispatch({ type: "insertAfter", afterId, blocks: [line("")] }, undefined, {
      objectId: note,
    })
    await data.flushSaves()
    // The new line went in after the last block, so it is now the last one itself.
    const id = topBlocks(client, note).at(-1)!
    for (let word = 1; word <= wordsOfLine; word++) {
      write(client, note, id, `${at}: ${"words ".repeat(word)}`)
      await data.flushSaves()
    }
  }
  // 40 ms for each direction. It is set while still offline, so the reconnection already feels it.
  network.slowDown(40)
  // The end is an empty queue of pending changes. It is looked at every 10 ms, which is also how
  // exact the figure is.
  const ms = await elapsed(async () => {
    await client.goOnline()
    while ((await data.pendingChangeCount()) > 0) await pause(10)
  })
  await client.close()
  return ms
}

export const run = async (): Promise<Figure[]> => {
  const server = await startTestServer()
  try {
    const account = await createAccount(server, "Bench")
    const large = await createAccount(server, "Bench large")
    // Seeding goes through the store of the server as first started, so it has to come before the
    // restart.
    seedObjects(server.store!, account, 20_000)
    seedObjects(server.store!, large, 100_000)
    await server.restart("own process")
    const { inMemory, onDisk } = await firstSync(server, account)
    // The awaits in this array run from top to bottom, so the title changes and the offline hour
    // come after the first syncs and do not add to the rows those download.
    return [
      { name: "first sync of 20,000 rows, in memory", value: inMemory, unit: "ms" },
      { name: "the same on disk", value: onDisk, unit: "ms" },
      { name: "on disk against in memory", value: onDisk / inMemory, unit: "×", limit: 2.5 },
      {
        name: "a title from one device to another",
        value: await titleLatency(server, account),
        unit: "ms",
        limit: 150,
      },
      {
        name: "answer to a new subscription at 100,000 rows",
        value: await subscriptionAnswer(server, large),
        unit: "ms",
        limit: 10,
      },
      {
        name: "an offline hour is up, at 80 ms there and back",
        value: await offlineHour(server, account),
        unit: "ms",
        limit: 2000,
      },
    ]
  } finally {
    await server.close()
  }
}
