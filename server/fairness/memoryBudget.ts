/**
 * One budget of memory for everything that the server reads or writes for accounts, of which each owner gets a part.
 * Nobody waits while holding any: who needs more gives all back and begins again.
 */
import { getHeapStatistics } from "node:v8"
import { pause } from "#shared/lib/pause.ts"
import { failure } from "../http/reply.ts"
import { siteOfOwner } from "./owners.ts"

/** The memory of one request, stream or other work. */
export interface Room {
  readonly ownerId: string
  readonly bytes: number
  /** Whether the work waits for its client, who may take forever. Such work is dropped when others need the room. */
  waits: boolean
  /** Counts bytes until they leave. False if there is no room for them, or if the work was dropped. */
  take(bytes: number): boolean
  /** The same for work that can begin again: throws `NeedsMemory` if others have too much. */
  need(bytes: number): void
  /** Takes bytes for what the work will need. */
  prepare(bytes: number): boolean
  leave(bytes: number): void
  /** Counts everything for another owner from now on. */
  moveTo(ownerId: string): void
  close(): void
}

/** Thrown by work that has to give all back, and begins again once it can have so many bytes at once. */
export class NeedsMemory extends Error {
  override name = "NeedsMemory"
  readonly bytes: number
  constructor(bytes: number) {
    super(`The work needs ${bytes} bytes`)
    this.bytes = bytes
  }
}

interface Held {
  readonly room: Room
  readonly drop: () => void
  bytes: number
  /** Since when the work waits for its client. */
  waitsSince: number | null
}

interface Owner {
  /** The oldest first. */
  readonly held: Set<Held>
  bytes: number
}

/** Work that the server begins again by itself leaves others so long to read their answers. */
const patienceMs = 10_000

/** A site that holds no more than a hundredth may have a tenth more, so that small work never waits for large one. */
const small = 0.01
const mostForSmall = 1.1

/** Makes rooms. `mostOfOne` is the part that one owner can get of `most`, in bytes. */
export const createMemoryBudget = (most: number, mostOfOne: number) => {
  const owners = new Map<string, Owner>()
  const sites = new Map<string, number>()
  let all = 0

  const ofSite = (owner: string) => sites.get(siteOfOwner(owner)) ?? 0

  const mostFor = (owner: string, bytes: number): number =>
    (ofSite(owner) + bytes <= small * most ? mostForSmall : 1) * most

  /** The oldest work that waits for its client, of the owner that holds the most, at the site that holds the most. */
  const greediest = (waitingMs: number): Held | undefined => {
    const latest = performance.now() - waitingMs
    return [...owners]
      .sort(([a, { bytes: ofA }], [b, { bytes: ofB }]) => ofSite(b) - ofSite(a) || ofB - ofA)
      .flatMap(([, { held }]) => [...held])
      .find(({ waitsSince, bytes }) => waitsSince !== null && waitsSince <= latest && bytes > 0)
  }

  const open = (
    firstOwner: string,
    drop: () => void = () => {},
    /** How long others must have waited for their clients before they are dropped for this work. */
    waitingMs = 0,
  ): Room => {
    let ownerId = firstOwner
    let owner: Owner
    /** What was taken for later. */
    let ready = 0
    const count = (bytes: number) => {
      held.bytes += bytes
      owner.bytes += bytes
      all += bytes
      const site = siteOfOwner(ownerId)
      const ofAll = (sites.get(site) ?? 0) + bytes
      if (ofAll > 0) sites.set(site, ofAll)
      else sites.delete(site)
    }
    const enter = () => {
      owner = owners.get(ownerId) ?? { held: new Set<Held>(), bytes: 0 }
      owners.set(ownerId, owner)
      owner.held.add(held)
    }
    const isOpen = () => owner.held.has(held)
    const close = () => {
      if (!isOpen()) return
      count(-held.bytes)
      owner.held.delete(held)
      if (owner.held.size === 0) owners.delete(ownerId)
    }
    const room: Room = {
      get ownerId() {
        return ownerId
      },
      get bytes() {
        return held.bytes
      },
      get waits() {
        return held.waitsSince !== null
      },
      set waits(waits) {
        held.waitsSince = waits ? (held.waitsSince ?? performance.now()) : null
      },
      take: bytes => {
        if (!isOpen() || owner.bytes + bytes > mostOfOne) return false
        while (bytes > 0 && all + bytes > mostFor(ownerId, bytes)) {
          const other = greediest(waitingMs)
          if (!other) return false
          other.room.close()
          other.drop()
          if (other === held) return false
        }
        count(bytes)
        return true
      },
      need: bytes => {
        const more = Math.max(0, bytes - ready)
        ready = Math.max(0, ready - bytes)
        if (held.bytes + more > mostOfOne) throw failure(413, "too_large")
        // With no more than it had, many that begin again together would get no further than before.
        // An owner's whole part is never free while one of their devices listens.
        if (!room.take(more)) {
          throw new NeedsMemory(Math.min(2 * (held.bytes + more), 0.75 * mostOfOne))
        }
      },
      prepare: bytes => {
        const isReady = room.take(bytes)
        if (isReady) ready += bytes
        return isReady
      },
      leave: bytes => {
        if (isOpen()) count(-bytes)
      },
      moveTo: newOwner => {
        if (!isOpen()) return
        const { bytes } = held
        close()
        ownerId = newOwner
        enter()
        count(bytes)
      },
      close,
    }
    const held: Held = { room, drop, bytes: 0, waitsSince: null }
    enter()
    return room
  }
  return { open, mostOfOne }
}

const megabyte = 1024 * 1024
const heap = getHeapStatistics().heap_size_limit

const partOf = (share: number, mostOfOne: number) =>
  createMemoryBudget(Math.max(share * heap, mostOfOne), mostOfOne)

/** What the memory is for. By default the server's own is half of a small machine's. */
export const memoryFor = {
  /** Uploads and the rows that they change. Nothing else can take this part. An owner's has room for the largest upload. */
  saving: partOf(0.35, 144 * megabyte),
  /** Questions, past versions and their answers, and the streams by which devices get their rows. */
  reading: partOf(0.3, 144 * megabyte),
  /** Imports and exports, which have a heap of their own. */
  moving: partOf(0.7, 0.5 * heap),
}

/** What is kept of notes' texts between searches, in bytes. */
export const memoryForTexts = Math.max(0.2 * heap, 120 * megabyte)

const retryMs = 50

interface RoomOfWork {
  readonly part: keyof typeof memoryFor
  readonly owner: string
  /** Called while the work waits. Throws an error if it shall end. */
  readonly check?: () => void
}

/** Does work that can begin again, as often as others have too much of the memory. */
export const inRoom = async <T>(
  { part, owner, check = () => {} }: RoomOfWork,
  work: (room: Room) => Promise<T>,
): Promise<T> => {
  for (let needed = 0; ; await pause(retryMs)) {
    check()
    const room = memoryFor[part].open(owner, undefined, patienceMs)
    try {
      if (room.prepare(needed)) return await work(room)
    } catch (error) {
      if (!(error instanceof NeedsMemory)) throw error
      needed = error.bytes
    } finally {
      room.close()
    }
  }
}
