/**
 * The memory for all that waits or is unfinished: bodies that arrive and the values that were read from
 * them, and answers that nobody has fetched yet. All accounts share it.
 */
import { getHeapStatistics } from "node:v8"
import { siteOfOwner } from "./owners.ts"

/** The part of one request or stream in the common memory. */
export interface Room {
  readonly ownerId: string
  /**
   * Whether the work waits for its client, who may take forever. Such work is dropped when others need the
   * room.
   */
  waits: boolean
  /** Counts bytes until they leave. False if there is no room for them, or if the work was dropped. */
  take(bytes: number): boolean
  leave(bytes: number): void
  /** Counts everything for another owner from now on. */
  moveTo(ownerId: string): void
  close(): void
}

interface Held {
  readonly room: Room
  readonly drop: () => void
  bytes: number
}

interface Owner {
  /** The oldest first. */
  readonly held: Set<Held>
  bytes: number
}

/** Makes rooms. `mostOfOne` is the part that one owner can get of `most`, in bytes. */
export const createMemoryBudget = (most: number, mostOfOne: number) => {
  const owners = new Map<string, Owner>()
  let all = 0

  /** The oldest waiting work of the owner that holds the most, at the site that holds the most. */
  const greediest = (): Held | undefined => {
    const ofSites = new Map<string, number>()
    const ofSite = (owner: string) => ofSites.get(siteOfOwner(owner)) ?? 0
    for (const [owner, { bytes }] of owners) ofSites.set(siteOfOwner(owner), ofSite(owner) + bytes)
    return [...owners]
      .sort(([a, { bytes: ofA }], [b, { bytes: ofB }]) => ofSite(b) - ofSite(a) || ofB - ofA)
      .flatMap(([, { held }]) => [...held].filter(({ room, bytes }) => room.waits && bytes > 0))[0]
  }

  /** `drop` ends the work, usually with its connection. */
  return (firstOwner: string, drop: () => void): Room => {
    let ownerId = firstOwner
    let owner: Owner
    const count = (bytes: number) => {
      held.bytes += bytes
      owner.bytes += bytes
      all += bytes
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
      waits: false,
      take: bytes => {
        if (!isOpen() || owner.bytes + bytes > mostOfOne) return false
        while (all + bytes > most) {
          const other = greediest()
          if (!other) return false
          other.room.close()
          other.drop()
          if (other === held) return false
        }
        count(bytes)
        return true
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
    const held: Held = { room, drop, bytes: 0 }
    enter()
    return room
  }
}

const megabyte = 1024 * 1024

/** An account's part has room for the largest upload. */
const mostOfAccount = 144 * megabyte

/** Where there is more memory, there is room for more devices. */
const mostOfAll = Math.max(2 * mostOfAccount, getHeapStatistics().heap_size_limit / 2)

export const openRoom = createMemoryBudget(mostOfAll, mostOfAccount)
