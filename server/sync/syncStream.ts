/** The stream by which a device gets its rows: what it asks for, and the lines of the answer. */
import { serialize } from "bson"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { whenConsistent } from "../fairness/groupCommit.ts"
import { measureJson } from "../fairness/measureJson.ts"
import { ownerOf } from "../fairness/owners.ts"
import { createBreaks, nextTurn } from "../fairness/turns.ts"
import { failure } from "../http/reply.ts"
import { bodyBucket, globalBucket, spaceBucket, userBucket } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import type { LinePace } from "./linePace.ts"
import { type BucketState, emptyBucket, type OpReader } from "./opReader.ts"
import type { KnownOps } from "./serverStarts.ts"

/** A device's request for a stream. */
interface SyncRequest {
  /** The buckets that the device has, with the last operation that it knows of each. */
  readonly positions: ReadonlyMap<string, number>
  readonly includeDefaults: boolean
  readonly subscriptions: readonly Subscription[]
}

interface Subscription {
  readonly stream: string
  readonly parameters: Readonly<Record<string, unknown>>
  readonly priority: number
}

/** Buckets with lower numbers are sent first. */
const defaultPriority = 3

/**
 * The priority for the first text of a note: the device shows it even while changes of its own wait for
 * their upload. Later texts have to wait, since they could undo what somebody has written meanwhile.
 */
const firstTextPriority = 0

type Json = Readonly<Record<string, unknown>>
const record = (value: unknown): Json => (isRecord(value) ? value : {})

/** A device has the texts of some hundred notes, each in its own bucket. */
const longestList = 10_000

export const maxRequestBytes = 2 * 1024 * 1024
/** For the longest lists of buckets and subscriptions. */
const mostValues = 12 * longestList
const deepest = 20

const list = (value: unknown): readonly Json[] => {
  if (!Array.isArray(value)) return []
  if (value.length > longestList) throw failure(413, "too_many")
  return value.map(record)
}

/** Unknown members are ignored, since newer clients send more. */
export const parseSyncRequest = (text: string): SyncRequest => {
  if (!measureJson(mostValues, deepest).add(Buffer.from(text))) throw failure(413, "too_large")
  const request = parseJsonText(text)
  if (!isRecord(request)) throw failure(400, "invalid_request")
  const streams = record(request.streams)
  return {
    positions: new Map(
      list(request.buckets).map(({ name, after }) => [String(name), Number(after) || 0]),
    ),
    includeDefaults: streams.include_defaults !== false,
    subscriptions: list(streams.subscriptions).map(
      ({ stream, parameters, override_priority: priority }) => ({
        stream: String(stream),
        parameters: record(parameters),
        priority:
          Number.isInteger(priority) && Number(priority) >= 0 && Number(priority) <= defaultPriority
            ? Number(priority)
            : defaultPriority,
      }),
    ),
  }
}

/** Lets listeners subscribe to single topics, so that news of one topic cost nothing for the others. */
export interface Topics {
  /** Returns the function that unsubscribes. */
  listen(topic: string, listener: () => void): () => void
  tell(topic: string): void
}

/**
 * Numbers by which a device knows that its uploads are in the stream. After an upload it asks for a
 * number, and accepts no rows until a checkpoint has that number or a higher one. Uploads are applied
 * before they are answered, so one rising number for the whole server is enough.
 */
export interface WriteCheckpoints {
  current(): number
  /** A new number for a device of this user. The user's streams are told of it. */
  next(userId: string): number
  /** The same for a device's request, which may have to wait for its turn. */
  give(userId: string): Promise<number>
  onNext(userId: string, listener: () => void): () => void
}

export interface SyncGrant {
  readonly userId: string
  readonly known: KnownOps
  /** Epoch milliseconds. */
  readonly expiresAt: number
  /** Aborts when the user signs out. */
  readonly signedOut?: AbortSignal
}

export interface SyncSources {
  readonly store: Store
  readonly ops: OpReader
  /** Tells the names of changed buckets. */
  readonly changes: Topics
  readonly writeCheckpoints: WriteCheckpoints
  /** How often an idle stream says how long its token is still valid. */
  readonly keepAliveMs: number
}

/** A bucket that a device receives. */
interface Followed {
  readonly name: string
  readonly wireName: string
  readonly objectId?: string
  priority: number
  readonly subscriptions: ({ default: number } | { sub: number })[]
  state: BucketState
  /** The last operation that was sent. */
  position: number
}

const streams = [
  { name: "space", is_default: true, errors: [] },
  { name: "object_body", is_default: false, errors: [] },
]

/**
 * Stands before the name of each bucket, so that devices start over when the server was set up anew.
 */
const wirePrefix = ({ databaseId }: Store): string => `${databaseId.slice(0, 8)}:`

/** The last operations that the device has received from this database. */
export const positionsHere = (store: Store, { positions }: SyncRequest): number[] =>
  [...positions].flatMap(([name, op]) => (name.startsWith(wirePrefix(store)) ? [op] : []))

const followedBuckets = (
  { store }: SyncSources,
  request: SyncRequest,
  spaces: readonly string[],
  userId: string,
): Map<string, Followed> => {
  const followed = new Map<string, Followed>()
  const follow = (
    name: string,
    priority: number,
    why: Followed["subscriptions"][number],
    objectId?: string,
  ) => {
    const known = followed.get(name)
    if (known) {
      known.priority = Math.min(known.priority, priority)
      known.subscriptions.push(why)
      return
    }
    const wireName = wirePrefix(store) + name
    const position = request.positions.get(wireName) ?? 0
    followed.set(name, {
      name,
      wireName,
      ...(objectId === undefined ? {} : { objectId }),
      priority: priority === firstTextPriority && position > 0 ? defaultPriority : priority,
      subscriptions: [why],
      state: emptyBucket,
      position,
    })
  }
  if (request.includeDefaults) {
    for (const name of [userBucket(userId), ...spaces.map(spaceBucket), globalBucket]) {
      follow(name, defaultPriority, { default: 0 })
    }
  }
  request.subscriptions.forEach(({ stream, parameters, priority }, sub) => {
    const objectId = parameters.object_id
    if (stream === "object_body" && typeof objectId === "string") {
      follow(bodyBucket(objectId), priority, { sub }, objectId)
    }
  })
  return followed
}

const spaceOfObject = perStore(({ db }) =>
  db.prepare<[string], string>("SELECT space_id FROM objects WHERE id = ?").pluck(),
)

/** Lets a stream wait until something happens or some time has passed. */
const createAlarm = (signal: AbortSignal) => {
  let ring: (() => void) | null = null
  const wake = () => ring?.()
  signal.addEventListener("abort", wake)
  return {
    wake,
    sleep: (ms: number) =>
      new Promise<void>(resolve => {
        const timer = setTimeout(() => ring?.(), ms)
        ring = () => {
          clearTimeout(timer)
          ring = null
          resolve()
        }
      }),
  }
}

/**
 * The lines that a device receives, as BSON documents: a checkpoint and the data up to it, and the same
 * again after each change, until the token expires. Data are only read when the device asks for them, so
 * slow devices need no memory.
 */
export async function* syncLines(
  sources: SyncSources,
  { userId, expiresAt }: SyncGrant,
  request: SyncRequest,
  signal: AbortSignal,
  pace: Pick<LinePace, "size">,
): AsyncGenerator<Buffer, void, undefined> {
  const { store, ops, changes, writeCheckpoints, keepAliveMs } = sources
  // After a restart all devices connect at once, each with hundreds of notes.
  const owner = ownerOf(store, userId)
  await nextTurn(owner)
  const line = (document: object) => Buffer.from(serialize(document))
  const spaces = spacesOfUser(store, userId)
  const followed = followedBuckets(sources, request, spaces, userId)

  const isOwn = ({ objectId }: Followed): boolean =>
    objectId === undefined || spaces.includes(spaceOfObject(store).get(objectId) ?? "")

  /** The buckets of unknown notes and of other accounts' notes count as empty. */
  const readState = (bucket: Followed): BucketState =>
    isOwn(bucket) ? ops.bucket(bucket.name) : emptyBucket

  const description = (bucket: Followed) => ({
    bucket: bucket.wireName,
    checksum: bucket.state.checksum,
    count: bucket.state.count,
    priority: bucket.priority,
    subscriptions: bucket.subscriptions,
  })

  const alarm = createAlarm(signal)
  const changed = new Set<Followed>()
  let isAcknowledged = true
  const stopWatching = [...followed.values()].map(bucket =>
    changes.listen(bucket.name, () => {
      // Otherwise strangers would hear when a note is edited whose id they know.
      if (!isOwn(bucket)) return
      changed.add(bucket)
      alarm.wake()
    }),
  )
  stopWatching.push(
    writeCheckpoints.onNext(userId, () => {
      isAcknowledged = false
      alarm.wake()
    }),
  )

  try {
    const takeBreak = createBreaks(owner)
    for (const bucket of followed.values()) {
      bucket.state = readState(bucket)
      await takeBreak()
    }
    // A device must not see half of a merge or a paste. Whatever has changed meanwhile is read again.
    await whenConsistent(store, userId)
    for (const bucket of changed) bucket.state = readState(bucket)
    changed.clear()
    let lastOp = ops.lastOp()
    yield line({
      checkpoint: {
        last_op_id: String(lastOp),
        write_checkpoint: String(writeCheckpoints.current()),
        streams,
        buckets: [...followed.values()].map(description),
      },
    })
    let behind = [...followed.values()]
    let tokenLineAt = Math.min(Date.now() + keepAliveMs, expiresAt)
    for (;;) {
      let torn = false
      const priorities = [...new Set(behind.map(bucket => bucket.priority))].sort()
      for (const priority of priorities) {
        for (const bucket of behind.filter(each => each.priority === priority)) {
          while (bucket.position < bucket.state.lastOp) {
            const upTo = bucket.state.lastOp
            const data = ops.read(bucket.name, bucket.wireName, bucket.position, upTo, pace.size())
            bucket.position = data.nextAfter
            torn ||= data.torn
            yield data.line
            if (signal.aborted) return
          }
        }
        if (!torn && priority !== priorities.at(-1)) {
          yield line({ partial_checkpoint_complete: { last_op_id: String(lastOp), priority } })
        }
      }
      if (!torn) {
        yield line({ checkpoint_complete: { last_op_id: String(lastOp) } })
        for (const bucket of behind) {
          if (bucket.priority === firstTextPriority) bucket.priority = defaultPriority
        }
      }

      for (;;) {
        const now = Date.now()
        if (now >= tokenLineAt) {
          const remainingMs = Math.max(0, expiresAt - now)
          yield line({ token_expires_in: Math.floor(remainingMs / 1000) })
          if (remainingMs === 0) return
          tokenLineAt = now + Math.min(keepAliveMs, remainingMs)
        }
        if (changed.size > 0 || !isAcknowledged) break
        await alarm.sleep(tokenLineAt - Date.now())
        if (signal.aborted) return
      }

      await whenConsistent(store, userId)
      behind = [...changed]
      changed.clear()
      for (const bucket of behind) bucket.state = readState(bucket)
      lastOp = ops.lastOp()
      isAcknowledged = true
      yield line({
        checkpoint_diff: {
          last_op_id: String(lastOp),
          write_checkpoint: String(writeCheckpoints.current()),
          updated_buckets: behind.map(description),
          removed_buckets: [],
        },
      })
    }
  } finally {
    for (const stop of stopWatching) stop()
  }
}
