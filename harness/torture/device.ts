import type { Random } from "../random.ts"
import { shareDatabase } from "../sharedDatabase.ts"
import { openClient, type PageOptions, type TestAccount, type TestClient } from "../testClient.ts"
import type { TestServer } from "../testServer.ts"
import { sitDown, type User } from "./user.ts"
import { pause, userActions } from "./userActions.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"

/** A browser with one or two tabs, whose user writes while everything that can break does. */
export interface Device {
  readonly name: string
  readonly users: readonly User[]
  /** Writes and breaks things until the time is over. */
  live(untilMs: number): Promise<void>
  /** Connects, and ends what is being done; answers what doesn't end. */
  calmDown(): Promise<readonly string[]>
  close(): Promise<void>
}

export interface DeviceOptions {
  readonly name: string
  readonly server: TestServer
  readonly account: TestAccount
  readonly random: Random
  readonly lives: WordLives
  readonly faults: string[]
  /** How long everything takes on its way to the server and back. */
  readonly delayMs: number
}

/** Whoever has waited so long goes on to something else. */
const patienceMs = 2000
const calmMs = 30_000

/** A note that somebody merged away leads to the one that it went into. */
const followMerge = async ({ data }: User) => {
  const { objectId, objects, redirects } = data.outlineStore.getState()
  if (objectId === null || objects.has(objectId)) return
  const target = data.resolveRedirect(objectId, redirects)
  await data.openNote(objects.has(target) ? target : data.homeObjectId())
}

/** Starts what the application starts with a page. */
const startPage = async ({ data }: TestClient, objectId = "") => {
  data.setAttachmentWrites({ writing: () => false, settle: async () => {} })
  data.setMergeHooks({
    errors: { invalid: "merge.invalid", busy: "merge.busy", writing: "merge.saveFirst" },
    copy: {
      applying: (source, target) => `${source} → ${target}`,
      saving: () => "saving",
      branch: title => `From ${title}`,
    },
    captureWorkspace: () => null,
    remapWorkspace: () => {},
    restoreWorkspace: () => {},
    tagChildrenLeft: () => {},
    historyFailed: () => {},
  })
  data.watchHeldRefresh()
  await data.openWorkspace(objectId)
  data.startRemoteRefresh()
  data.startCollapseSync()
}

export const openTorturedDevice = async (options: DeviceOptions): Promise<Device> => {
  const { name, server, account, random, lives, faults, delayMs } = options
  const users: User[] = []
  const closed = new Map<User, Set<() => void>>()
  let pages = 0
  let isOnline = true
  let client: TestClient

  const onUpload: PageOptions["onUpload"] = (request, answer) => {
    const { ops, operationId } = JSON.parse(request)
    const { results } = JSON.parse(answer)
    for (const [index, { op, table, id, data }] of ops.entries()) {
      const { status, reason = "" } = results[index]
      const { __before: before, ...values } = data
      const columns = Object.keys(values).join(" ")
      const words = wordsIn(JSON.stringify(values)).join(" ")
      const old = wordsIn(JSON.stringify(before ?? {})).join(" ")
      const what = `${op} ${table} ${id.slice(0, 8)} (${columns}) of ${values.base_version}: ${old} → ${words}`
      const event = `${name} uploaded ${what} as ${operationId}: ${status} ${reason}`
      lives.report(event)
    }
  }

  const takeSeat = async (next: TestClient) => {
    client = next
    await startPage(next)
    const user = sitDown(`${name}${++pages}`, next, random, lives, faults)
    users.push(user)
    return user
  }
  const pageOptions = () => ({ onUpload, isOffline: !isOnline })

  const leave = (user: User, end: (client: TestClient) => void) => {
    lives.report(`${user.name} is gone`)
    users.splice(users.indexOf(user), 1)
    end(user.client)
    for (const end of closed.get(user) ?? []) end()
    closed.delete(user)
  }
  /** What a dead page has begun never ends. */
  const whileOpen = (user: User, work: Promise<unknown>) => {
    const ways = closed.get(user) ?? new Set()
    closed.set(user, ways)
    return new Promise<unknown>((resolve, reject) => {
      const leaves = () => resolve(undefined)
      ways.add(leaves)
      work.then(resolve, reject).finally(() => ways.delete(leaves))
    })
  }

  const ensurePage = async () => {
    if (!users.length) await takeSeat(await client.reopen(pageOptions()))
  }

  const breakSomething: readonly (readonly [() => unknown, number])[] = [
    [
      () => {
        isOnline = false
        for (const user of users) user.client.goOffline()
      },
      3,
    ],
    [
      // A train in a tunnel: nobody is told.
      async () => {
        client.network.cut()
        await pause(random.below(500))
        if (isOnline) client.network.restore()
      },
      3,
    ],
    [
      async () => {
        const lost = client.network.loseAnswerTo("/api/sync/upload")
        await Promise.race([lost, pause(2000)])
        if (isOnline) client.network.restore()
      },
      2,
    ],
    [
      async () => {
        const user = random.pick(users)
        user.crash()
        leave(user, page => page.kill())
        await pause(random.below(300))
      },
      3,
    ],
    [
      async () => {
        const user = random.pick(users)
        user.tellUnsaved("closes the tab")
        leave(user, page => page.closeTab())
        await pause(random.below(300))
      },
      3,
    ],
    [
      async () => {
        if (users.length < 2) await takeSeat(await client.reopen(pageOptions()))
      },
      3,
    ],
  ]

  const goOnline = async () => {
    isOnline = true
    client.network.restore()
    await Promise.all(users.map(user => user.client.goOnline()))
  }

  const pickWeighted = <T>(items: readonly (readonly [T, number])[]): T => {
    let at = random.next() * items.reduce((sum, [, weight]) => sum + weight, 0)
    return items.find(([, weight]) => (at -= weight) < 0)![0]
  }

  /** What goes on in the background; its user does something else meanwhile. */
  const running = new Map<Promise<unknown>, string>()

  const actOnce = async (user: User) => {
    const action = pickWeighted(userActions)
    const what = `${user.name}: ${action.name}`
    const work = whileOpen(
      user,
      followMerge(user).then(() => action(user)),
    )
      .catch(error => {
        const text = error instanceof Error ? error.stack : String(error)
        faults.push(`${what} failed: ${text}`)
      })
      .finally(() => running.delete(work))
    running.set(work, what)
    await Promise.race([work, pause(patienceMs)])
  }

  client = await openClient(server, account, { openDatabase: shareDatabase(), onUpload })
  client.network.slowDown(delayMs)
  await takeSeat(client)

  return {
    name,
    users,
    live: async untilMs => {
      while (Date.now() < untilMs) {
        await ensurePage()
        if (random.below(12) === 0) {
          if (isOnline) await pickWeighted(breakSomething)()
          else if (random.below(2)) await goOnline()
        } else await Promise.all(users.map(actOnce))
        await pause(random.below(100))
      }
    },
    calmDown: async () => {
      await ensurePage()
      for (const { data } of users) data.setEditing(null)
      await goOnline()
      await Promise.race([Promise.all(running.keys()), pause(calmMs)])
      return [...running.values()].map(what => `${what} has not ended after ${calmMs / 1000} s`)
    },
    close: async () => {
      for (const user of [...users]) leave(user, page => page.kill())
      await client.close()
    },
  }
}
