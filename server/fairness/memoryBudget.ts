/**
 * The memory for all that waits or is unfinished: bodies that arrive and the values that were read from
 * them, and answers that nobody has fetched yet. All accounts share it.
 */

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

  /** The oldest waiting work of the owner that holds the most. */
  const greediest = (): Held | undefined =>
    [...owners.values()]
      .sort((a, b) => b.bytes - a.bytes)
      .flatMap(({ held }) => [...held].filter(({ room, bytes }) => room.waits && bytes > 0))[0]

  /** `drop` ends the work, usually with its connection. */
  return (ownerId: string, drop: () => void): Room => {
    const owner = owners.get(ownerId) ?? { held: new Set<Held>(), bytes: 0 }
    owners.set(ownerId, owner)
    const count = (bytes: number) => {
      held.bytes += bytes
      owner.bytes += bytes
      all += bytes
    }
    const room: Room = {
      ownerId,
      waits: false,
      take: bytes => {
        if (!owner.held.has(held) || owner.bytes + bytes > mostOfOne) return false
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
        if (owner.held.has(held)) count(-bytes)
      },
      close: () => {
        count(-held.bytes)
        owner.held.delete(held)
        if (owner.held.size === 0 && owners.get(ownerId) === owner) owners.delete(ownerId)
      },
    }
    const held: Held = { room, drop, bytes: 0 }
    owner.held.add(held)
    return room
  }
}

const megabyte = 1024 * 1024

/** An account's part has room for the largest upload. */
export const openRoom = createMemoryBudget(288 * megabyte, 144 * megabyte)
