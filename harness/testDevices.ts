/*
 * Registers hooks that start one server, close the devices after each test and stop the server at
 * the end, and returns functions that open devices in between. It must be called outside the
 * tests, and the functions inside them, because `server` is unset until the first hook has run.
 */
import { afterAll, afterEach, beforeAll } from "vitest"
import {
  createAccount,
  openClient,
  type PageOptions,
  type TestAccount,
  type TestClient,
} from "./testClient.ts"
import { startTestServer, type TestServer } from "./testServer.ts"

/**
 * Gives a tuple for each count, so that destructured devices are not possibly undefined.
 */
interface DevicesByCount {
  readonly 2: [TestClient, TestClient]
  readonly 3: [TestClient, TestClient, TestClient]
}

/**
 * One server for all tests of a file. Every test gets devices of a new account, with all objects
 * loaded and edits being saved.
 */
export const testDevices = (options?: Parameters<typeof startTestServer>[0]) => {
  let server: TestServer
  let accounts = 0
  const clients = new Set<TestClient>()

  beforeAll(async () => {
    server = await startTestServer(options)
  })
  afterEach(async () => {
    await Promise.all([...clients].map(client => client.close()))
    clients.clear()
  })
  afterAll(() => server.close())

  const openDevice = async (account: TestAccount) => {
    const client = await openClient(server, account)
    // Added before the page is started, so that it is closed even if that fails.
    clients.add(client)
    await startPage(client)
    return client
  }
  return {
    // The number must be new each time, since a known name signs in to the existing account.
    openDevice: async () => openDevice(await createAccount(server, `user ${++accounts}`)),
    openDevices: async <Count extends 2 | 3 = 2>(count?: Count) => {
      const account = await createAccount(server, `user ${++accounts}`)
      const devices = Array.from({ length: count ?? 2 }, () => openDevice(account))
      return (await Promise.all(devices)) as DevicesByCount[Count]
    },
    /** Opens the next page on the device of a killed page. */
    reopen: async (killed: TestClient, options?: PageOptions) => {
      const client = await killed.reopen(options)
      // Both pages share one device, and closing the new one deletes its folder.
      clients.delete(killed)
      clients.add(client)
      await startPage(client)
      return client
    },
  }
}

export const startPage = async ({ data }: TestClient) => {
  await data.watchUnfinishedWrites()
  const { objects } = await data.dataStore.listObjects()
  data.setObjects(objects.map(data.objectFromRow))
  await data.loadFavorites()
  await data.loadClasses()
  data.setSaveState("saved")
  data.watchTreeChanges()
}
