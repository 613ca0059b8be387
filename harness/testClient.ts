import { cp, mkdtemp, readdir, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { basename, join } from "node:path"
import { createConsoleLogger } from "@powersync/common"
import { createBrowserLocks } from "./browserLocks.ts"
import { type ClientModules, type PageVersion, runModules } from "./moduleScope.ts"
import { type Network, openNetwork } from "./network.ts"
import { type NodeDatabase, type NodeDatabaseOptions, openLocalDatabase } from "./nodeDatabase.ts"
import { openNodeDirectory } from "./nodeFiles.ts"
import { createPageGlobals, MemoryStorage, type OnUpload, StoredItems } from "./pageGlobals.ts"
import type { TestServer } from "./testServer.ts"

export interface TestAccount {
  readonly id: string
  readonly cookie: string
}

/** Signs in like the sign-in page, which asks first whether a new name should become an account. */
export const signInAt = async (
  url: string,
  fields: Readonly<Record<string, string>>,
  language = "zh-CN",
): Promise<Response> => {
  const post = (body: Readonly<Record<string, string>>) =>
    fetch(`${url}/api/auth/login`, {
      method: "POST",
      redirect: "manual",
      headers: { "Accept-Language": language },
      body: new URLSearchParams(body),
    })
  const answer = await post(fields)
  const ticket = answer.ok && /name="ticket" value="([^"]+)"/.exec(await answer.text())?.[1]
  return ticket ? post({ ...fields, ticket }) : answer
}

/** Creates the account with this name, or signs in to it. */
export const createAccount = async (
  server: Pick<TestServer, "url">,
  name: string,
  language?: string,
): Promise<TestAccount> => {
  const fields = { name, password: `password of ${name}` }
  const answer = await signInAt(server.url, fields, language)
  const cookie = answer.headers.getSetCookie().map(text => text.split(";", 1)[0])[0]
  if (!cookie) throw new Error(`no session: ${answer.status}`)
  const me = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
  const { user } = (await me.json()) as { user: { id: string } }
  return { id: user.id, cookie }
}

/**
 * Somebody else claims to know operations that no server has given out. Devices must get everything back after
 * a later restore all the same.
 */
export const claimHighNumbers = async (server: Pick<TestServer, "url">): Promise<void> => {
  const { cookie } = await createAccount(server, "Mallory")
  const ask = async (known: string): Promise<string> => {
    const address = `${server.url}/api/auth/powersync/token?lastOp=${known}`
    const answer = await fetch(address, { headers: { cookie } })
    return ((await answer.json()) as { serverStart: string }).serverStart
  }
  // Once without and once with what the server has signed.
  await ask(`${2 ** 52}`)
  await ask(`${2 ** 52}.${await ask("0")}`)
}

/** What remains of a device when its page is closed. */
interface Device {
  readonly folder: string
  /** The content of its local storage. */
  readonly stored: StoredItems
  readonly locks: ReturnType<typeof createBrowserLocks>
  readonly network: Network
  readonly openDatabase: (options: NodeDatabaseOptions) => NodeDatabase
  /** The number of pages so far. */
  pages: number
  /** The open pages, by the functions that pass events to them. */
  readonly openPages: Set<(event: Event) => unknown>
}

export interface PageOptions {
  /** Signs in with another account. */
  readonly account?: TestAccount
  /** Runs before the page asks who is signed in and opens its database. */
  readonly beforeOpen?: (data: ClientModules) => unknown
  readonly onUpload?: OnUpload
  /** Opens the page without a network. */
  readonly isOffline?: boolean
  /** The version of the application. */
  readonly version?: PageVersion
}

type ClientOptions = Partial<Pick<Device, "openDatabase" | "network">> & PageOptions

/** A page with the application's real data layer, on a device of its own. */
export interface TestClient {
  readonly data: ClientModules
  readonly network: Network
  /** The device's database file, which remains when the page is closed. */
  readonly databaseFile: string
  goOffline(): void
  goOnline(): Promise<void>
  /** Ends the page between two steps, without warning. */
  kill(): void
  /** As `kill`, and local storage comes back as it was at that time, in epoch milliseconds. */
  crash(storedAt: number): void
  /**
   * Hides the page, like a browser when the user goes to another tab. The page may then be closed
   * or come back.
   */
  leave(): void
  comeBack(): void
  /** Tells the page that the user has gone to another window. */
  lookAway(): void
  /** Closes the page like a browser tab: the page is told, but has no time to do anything. */
  closeTab(): void
  /**
   * Opens the next page on the same device, after `kill` or as a further tab of a shared database.
   */
  reopen(options?: PageOptions): Promise<TestClient>
  /**
   * Opens a page on a copy of the device, as if somebody had copied the browser's profile to a second
   * computer. The device's own pages must be closed.
   */
  copy(options?: ClientOptions): Promise<TestClient>
  /** Ends the page and deletes the device. */
  close(): Promise<void>
}

/**
 * Silent unless SYNC_LOG is set, since tests often break connections, and the sync client logs each
 * of them.
 */
const logger = process.env.SYNC_LOG ? createConsoleLogger({ minLevel: 10 }) : { log: () => {} }
const { warn } = console
console.warn = (...texts: unknown[]) => {
  if (!String(texts[0]).startsWith("Trying to close for the second time")) warn(...texts)
}

const newDevice = async (
  openNewNetwork: () => Promise<Network>,
  { openDatabase = openLocalDatabase, network }: ClientOptions,
): Promise<Device> => ({
  openDatabase,
  folder: await mkdtemp(join(tmpdir(), "morvi-device-")),
  stored: new StoredItems(),
  locks: createBrowserLocks(),
  network: network ?? (await openNewNetwork()),
  pages: 0,
  openPages: new Set(),
})

const databaseOf = ({ folder }: Device): string => `${basename(folder)}.sqlite`

const copyDevice = async (device: Device, options: ClientOptions): Promise<Device> => {
  const copy = await newDevice(device.network.openAnother, options)
  for (const name of await readdir(device.folder)) {
    const copiedName = name.replace(databaseOf(device), databaseOf(copy))
    const copyIt = () =>
      cp(join(device.folder, name), join(copy.folder, copiedName), { recursive: true })
    // A page that was just killed may still delete a file.
    await copyIt().catch(copyIt)
  }
  for (const [key, value] of device.stored) copy.stored.set(key, value)
  return copy
}

const openPage = async (
  account: TestAccount,
  device: Device,
  { beforeOpen, onUpload, isOffline = false, version }: PageOptions = {},
): Promise<TestClient> => {
  const { network, openPages } = device
  const tellOtherPages = (key: string, newValue: string | null) => {
    for (const tell of openPages) {
      if (tell !== hear) tell(Object.assign(new Event("storage"), { key, newValue }))
    }
  }
  const page = createPageGlobals({
    url: network.url,
    cookie: account.cookie,
    storage: new MemoryStorage(device.stored, tellOtherPages),
    locks: device.locks,
    onUpload,
  })
  const hear = page.globals.dispatchEvent as EventTarget["dispatchEvent"]
  openPages.add(hear)
  if (isOffline) page.setOnline(false)
  const data = await runModules(page.globals, version)
  // The sync client uses the file name as the name of a lock, and a killed page never frees it. So
  // each page gets another spelling of the name.
  const name = "./".repeat(device.pages++) + databaseOf(device)
  data.setDirectoryOpener(directory => openNodeDirectory(device.folder, directory))
  data.setMergeHooks({
    captureWorkspace: () => null,
    remapWorkspace: () => {},
    restoreWorkspace: () => {},
    tagChildrenLeft: () => {},
  })
  let killConnections = () => {}
  data.setDatabaseFactory(options => {
    const opened = device.openDatabase({ ...options, logger, folder: device.folder, name })
    killConnections = opened.kill
    return opened.database
  })
  await beforeOpen?.(data)
  // Tried twice, since the first request may meet a connection that was cut before.
  await data
    .fetchAccount()
    .catch(data.fetchAccount)
    .catch(() => data.cachedAccount())
  await data.openSyncDatabase(account.id)
  await data.readSpaceAndUser()
  data.connectOnce()

  const kill = () => {
    openPages.delete(hear)
    page.kill()
    killConnections()
    if (openPages.size === 0) network.cut()
    void data.syncDatabase.close()
  }
  const leave = () => void hear(new Event("pagehide"))
  return {
    data,
    network,
    databaseFile: join(device.folder, name),
    goOffline: () => {
      network.cut()
      page.setOnline(false)
    },
    goOnline: async () => {
      network.restore()
      page.setOnline(true)
      await data.reconnectSync()
    },
    kill,
    crash: storedAt => {
      kill()
      device.stored.goBackTo(storedAt)
    },
    leave,
    comeBack: () => void hear(new Event("pageshow")),
    lookAway: () => void hear(new Event("blur")),
    closeTab: () => {
      leave()
      kill()
    },
    reopen: (options = {}) => {
      if (!options.isOffline) network.restore()
      return openPage(options.account ?? account, device, options)
    },
    copy: async (options = {}) => openPage(account, await copyDevice(device, options), options),
    close: async () => {
      kill()
      network.close()
      // Retried, since the page may still write files while the folder is being deleted.
      await rm(device.folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

export const openClient = async (
  server: TestServer,
  account: TestAccount,
  options: ClientOptions = {},
): Promise<TestClient> =>
  openPage(account, await newDevice(() => openNetwork(server.port), options), options)
