// Load test of the sync server: thousands of imitated devices that write now and then.
import { once } from "node:events"
import { deserialize } from "bson"
import { WebSocket } from "ws"
import { pause } from "#shared/lib/pause.ts"
import { headLength, requestFrame, setUpFrame } from "../harness/syncFrames.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { waitUntil } from "../harness/waitUntil.ts"
import { startSession } from "../server/accounts/accounts.ts"
import { createStarterSpace } from "../server/accounts/starterSpace.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import type { Figure } from "./figure.ts"

/**
 * Two devices share each account, so there are 1,000 accounts. With one write in 10 s from each
 * device the server gets about 200 a second.
 */
const deviceCount = 2000
const writeEveryMs = 10_000
const measuredMs = 40_000

interface Account {
  readonly cookie: string
  readonly spaceId: string
  readonly homeId: string
}

/** Without the password's costly hash. */
const createAccount = (store: Store, number: number): Account => {
  const account = { id: crypto.randomUUID(), name: `Load ${number}` }
  store.db
    .prepare(
      "INSERT INTO accounts (id, name, name_key, password, created_at) VALUES (?, ?, ?, '', '')",
    )
    .run(account.id, account.name, account.name.toLowerCase())
  createStarterSpace(store, account, "en")
  const spaceId = spacesOfUser(store, account.id)[0]!
  return {
    cookie: `morvi-session=${startSession(store, account.id)}`,
    spaceId,
    homeId: String(store.readRow("spaces", spaceId)?.home_object_id),
  }
}

interface Device {
  /** Writes a line into the account's home note. Answers its id. */
  write(): Promise<string>
  /** When each line was shown here that the server sent. */
  readonly shownAt: ReadonlyMap<string, number>
  close(): void
}

/** Speaks as the sync client does, and keeps nothing but the ids of what arrives. */
const openDevice = async (server: TestServer, account: Account): Promise<Device> => {
  const { cookie, spaceId, homeId } = account
  const clientId = crypto.randomUUID()
  const getJson = async (url: string, init: RequestInit) => {
    const response = await fetch(url, init)
    // A fetch doesn't fail on an error status by itself. Without this a refused upload would show
    // up only much later, as a lost line.
    if (!response.ok) throw new Error(`${url} ${response.status}`)
    return response.json()
  }
  const { token, endpoint } = (await getJson(`${server.url}/api/auth/powersync/token`, {
    headers: { cookie },
  })) as { token: string; endpoint: string }
  const Authorization = `Token ${token}`
  // Only the first match is replaced, so http becomes ws and https becomes wss.
  const socket = new WebSocket(`${endpoint.replace("http", "ws")}/sync/stream`, {
    headers: { cookie },
  })
  await once(socket, "open")
  const shownAt = new Map<string, number>()
  let isSynced = false
  // Ids wait here until a checkpoint is complete, which may take several messages. Only then would
  // a client show the rows, so noting the time on arrival would make the delays too short.
  let arrived: string[] = []
  socket.on("message", (frame: Buffer) => {
    const line = deserialize(frame.subarray(headLength))
    // This has to be the id of the row itself, not of the note it lies in, since the id that write
    // answers is looked up in shownAt.
    for (const { object_id } of line.data?.data ?? []) arrived.push(object_id)
    if (!line.checkpoint_complete) return
    isSynced = true
    for (const id of arrived) if (!shownAt.has(id)) shownAt.set(id, performance.now())
    arrived = []
  })
  const request = {
    buckets: [],
    streams: { subscriptions: [{ stream: "object_body", parameters: { object_id: homeId } }] },
  }
  // The listener for messages is in place before anything is sent, so no part of the answer can be
  // missed.
  socket.send(setUpFrame(JSON.stringify({ token: Authorization })))
  socket.send(requestFrame(JSON.stringify({ path: "/sync/stream" }), JSON.stringify(request)))
  await waitUntil(() => isSynced, "the first sync", 60_000)

  let writes = 0
  return {
    shownAt,
    write: async () => {
      const id = crypto.randomUUID()
      const data = {
        space_id: spaceId,
        object_id: homeId,
        sort_key: `a1${writes}`,
        part: "notes",
        kind: "text",
        content: JSON.stringify([{ type: "text", text: "A line of ordinary length" }]),
      }
      // The sort key above has used the count before it rises: the first write has a10 and an
      // operation ending in :1, the second a11 and :2. The random client id keeps the operations
      // of different devices apart.
      const operationId = `${clientId}:${++writes}`
      await getJson(`${server.url}/api/sync/upload`, {
        method: "POST",
        headers: { cookie, "content-type": "application/json" },
        body: JSON.stringify({ operationId, ops: [{ op: "PUT", table: "blocks", id, data }] }),
      })
      // Nothing in the answer is used; the request is there because it is part of the load that a
      // real client causes.
      await getJson(`${endpoint}/write-checkpoint2.json?client_id=${clientId}`, {
        headers: { Authorization },
      })
      return id
    },
    close: () => socket.close(),
  }
}

export const run = async (): Promise<Figure[]> => {
  const server = await startTestServer()
  const devices: Device[] = []
  try {
    const store = server.store!
    const accounts = store.transaction(() =>
      Array.from({ length: deviceCount / 2 }, (_, number) => createAccount(store, number)),
    )
    await server.restart("own process")
    // Only 50 devices connect at a time, two for each of 25 accounts, and the next wait until
    // these have had their first sync.
    for (let at = 0; at < accounts.length; at += 25) {
      const some = accounts.slice(at, at + 25)
      // Promise.all keeps the order, so the two devices of an account stand side by side, at 0 and
      // 1, 2 and 3 and so on. The pairing below rests on that.
      devices.push(
        ...(await Promise.all(
          some.flatMap(each => [each, each].map(one => openDevice(server, one))),
        )),
      )
    }

    const delays: number[] = []
    let lost = 0
    const end = performance.now() + measuredMs
    const use = async (device: Device, other: Device) => {
      // Spreads the devices over the interval; otherwise all 2,000 would write at the same moment.
      await pause(Math.random() * writeEveryMs)
      while (performance.now() < end) {
        const start = performance.now()
        const id = await device.write()
        const isShown = () => other.shownAt.has(id)
        // A line that isn't there after 30 s is counted and adds no delay. The others go on, and
        // the run fails only at its end, with the full number.
        await waitUntil(isShown, "the line on the other device", 30_000).catch(() => lost++)
        // Both devices live in this process and share its clock, so the two times can be
        // subtracted. As the time was noted on arrival, the intervals at which waitUntil looks
        // don't matter.
        if (isShown()) delays.push(other.shownAt.get(id)! - start)
        // Counts from the start of the write, so the rate stays the same: after 300 ms of writing
        // and waiting the pause is 9,700 ms. Whatever took longer than the interval is followed by
        // no pause.
        await pause(Math.max(0, start + writeEveryMs - performance.now()))
      }
    }
    // Flipping the lowest bit finds the partner: 6 watches 7 and 7 watches 6.
    await Promise.all(devices.map((device, at) => use(device, devices[at ^ 1]!)))
    if (lost > 0) throw new Error(`${lost} lines never arrived`)
    // The shares below are read by place, so the order is needed: of 8,000 delays they take those
    // at 7,600 and 4,000.
    delays.sort((a, b) => a - b)
    return [
      {
        name: "2,000 devices, a change in 10 s each: 95 % arrive within",
        value: delays[Math.floor(delays.length * 0.95)]!,
        unit: "ms",
        limit: 100,
      },
      { name: "the same, half of them", value: delays[delays.length >> 1]!, unit: "ms" },
    ]
  } finally {
    for (const device of devices) device.close()
    await server.close()
  }
}
