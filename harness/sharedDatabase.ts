import { join } from "node:path"
import type {
  CommonPowerSyncDatabase,
  PowerSyncBackendConnector,
  PowerSyncCredentials,
  SyncOptions,
  SyncStatus,
} from "@powersync/common"
import { PowerSyncDatabase } from "@powersync/node"
import {
  LocalConnections,
  type NodeDatabase,
  type NodeDatabaseOptions,
  SharedFile,
} from "./nodeDatabase.ts"

interface Stream {
  readonly name: string
  readonly params: unknown
}

interface StatusListener {
  readonly statusChanged?: (status: SyncStatus) => void
}

/** The part of the sync client that manages its connection. The package doesn't export the type. */
interface SyncClient {
  updateSubscriptions(streams: readonly Stream[]): void
}

interface ClientOptions {
  readonly subscriptions: readonly Stream[]
}

interface Internals {
  syncStreamImplementation: SyncClient | null
  generateSyncStreamImplementation(
    connector: PowerSyncBackendConnector,
    options: ClientOptions,
  ): unknown
}

interface Tab {
  readonly connector: PowerSyncBackendConnector
  readonly database: CommonPowerSyncDatabase
  /**
   * Never resolves, and rejects when the tab is killed, which ends requests still waiting for it.
   */
  readonly gone: Promise<never>
  streams: readonly Stream[]
}

/**
 * Several tabs of one browser, which share a database file and a connection to the server. As in a
 * browser, a worker keeps the connection while tabs come and go, and asks the newest tab for the
 * token and for uploads. Each database that the returned function opens is another tab.
 */
export const shareDatabase = (): ((options: NodeDatabaseOptions) => NodeDatabase) => {
  const file = new SharedFile()
  const tabs = new Set<Tab>()
  let worker: { readonly database: CommonPowerSyncDatabase; end(): void } | null = null
  let workers = 0

  // A set keeps insertion order, so the last entry is the tab that connected most recently.
  const newest = () => [...tabs].at(-1)
  const askTab = <T>(ask: (tab: Tab) => Promise<T>): Promise<T> => {
    const tab = newest()
    if (!tab) throw new Error("no tab is open")
    // A killed tab may never answer. The race makes the worker's request fail instead of hanging.
    return Promise.race([ask(tab), tab.gone])
  }
  // Equal streams are merged by their JSON: tabs with A and with A and B give A and B.
  const allStreams = () => {
    const streams = [...tabs].flatMap(tab => tab.streams)
    return [...new Map(streams.map(stream => [JSON.stringify(stream), stream])).values()]
  }

  const startWorker = ({ schema, folder, name, logger }: NodeDatabaseOptions) => {
    // Locks use this name, and a killed worker never frees its locks.
    const identifier = `${folder} worker ${++workers}`
    const opened = new LocalConnections(identifier, join(folder, name), file)
    const database = new PowerSyncDatabase({ schema, opened, ...(logger && { logger }) })
    const internals = database as unknown as Internals
    // The original must be bound before it is replaced below, or the replacement would call
    // itself.
    const generate = internals.generateSyncStreamImplementation.bind(database)
    internals.generateSyncStreamImplementation = (connector, options) =>
      generate(connector, { ...options, subscriptions: allStreams() })
    return {
      database,
      end: () => {
        void database.disconnect().catch(() => {})
        opened.kill()
      },
    }
  }

  const shareStreams = () => {
    // Before the worker has connected there is no client to tell. It then gets the streams through
    // `generateSyncStreamImplementation`.
    const client = (worker?.database as unknown as Internals | undefined)?.syncStreamImplementation
    client?.updateSubscriptions(allStreams())
  }

  /** Replaces the tab's own connection by that of the worker. */
  const joinWorker = (tab: Tab, options: NodeDatabaseOptions) => {
    // Only the tab that starts the worker has its options used for it.
    worker ??= startWorker(options)
    const { database } = worker
    const listeners = new Set<StatusListener>()
    const tell = (statusChanged: SyncStatus) => {
      for (const listener of listeners) listener.statusChanged?.(statusChanged)
    }
    const leave = database.registerListener({ statusChanged: tell })
    return {
      isConnected: true,
      registerListener: (listener: StatusListener) => {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
      waitForReady: () => database.waitForReady(),
      connect: async (connectOptions: SyncOptions) => {
        // The worker may have been connected for long, so a late tab is told the current status
        // without waiting for a change.
        tell(database.currentStatus)
        await database.connect(
          {
            // The tab is chosen at each request, so the connection outlives the tab that opened
            // it.
            fetchCredentials: () =>
              askTab(
                ({ connector }) => connector.fetchCredentials() as Promise<PowerSyncCredentials>,
              ),
            uploadData: () => askTab(({ connector, database: own }) => connector.uploadData(own)),
          },
          connectOptions,
        )
      },
      disconnect: () => database.disconnect(),
      // Only this tab's listener goes, as other tabs may still need the worker.
      dispose: () => {
        leave()
      },
      triggerCrudUpload: () => {},
      updateSubscriptions: (streams: readonly Stream[]) => {
        tab.streams = streams
        shareStreams()
      },
    }
  }

  return options => {
    const opened = new LocalConnections(options.name, join(options.folder, options.name), file)
    const { schema, logger } = options
    const database = new PowerSyncDatabase({ schema, opened, ...(logger && { logger }) })
    let leave = () => {}
    const gone = new Promise<never>((_, reject) => {
      leave = () => reject(new Error("the tab was closed"))
    })
    // Without a handler, killing a tab with no open request would raise an unhandled rejection.
    gone.catch(() => {})
    let tab: Tab | null = null
    const internals = database as unknown as Internals
    internals.generateSyncStreamImplementation = (connector, { subscriptions }) => {
      // A tab that connects again replaces its old entry and becomes the newest.
      if (tab) tabs.delete(tab)
      tab = { connector, database, gone, streams: subscriptions }
      tabs.add(tab)
      return joinWorker(tab, options)
    }
    return {
      database,
      kill: () => {
        opened.kill()
        // The tab leaves the set before its requests fail, so a retry finds another tab.
        if (tab) tabs.delete(tab)
        leave()
        if (tabs.size) return shareStreams()
        worker?.end()
        worker = null
      },
    }
  }
}
