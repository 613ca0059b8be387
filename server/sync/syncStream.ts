import { serialize } from "bson"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { nextTurn } from "../fairness/fairShares.ts"
import { whenWhole } from "../fairness/groupCommit.ts"
import { failure } from "../http/reply.ts"
import { bodyBucket, globalBucket, spaceBucket, userBucket } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { type BucketState, emptyBucket, type OpReader } from "./opReader.ts"
import type { LinePace } from "./rsocket.ts"

/** What a device asks for when it opens a stream. */
interface SyncRequest {
  /** The buckets that it has, and up to which operation. */
  readonly positions: ReadonlyMap<string, number>
  readonly includeDefaults: boolean
  readonly subscriptions: readonly Subscription[]
}

interface Subscription {
  readonly stream: string
  readonly parameters: Readonly<Record<string, unknown>>
  readonly priority: number
}

/** Buckets of a lower number are sent first. */
const defaultPriority = 3

/**
 * A device shows such a bucket though changes of its own still wait for their upload. That is right for the
 * first text of a note. Later ones would undo there what somebody has written meanwhile.
 */
const firstTextPriority = 0

type Json = Readonly<Record<string, unknown>>
const record = (value: unknown): Json => (isRecord(value) ? value : {})

/** A device holds some hundred bodies, each a bucket of its own. */
const longestList = 10_000

export const maxRequestBytes = 2 * 1024 * 1024

const list = (value: unknown): readonly Json[] => {
  if (!Array.isArray(value)) return []
  if (value.length > longestList) throw failure(413, "too_many")
  return value.map(record)
}

/** Unknown members are ignored: newer clients send more. */
export const parseSyncRequest = (text: string): SyncRequest => {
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

/** Publish and subscribe by topic: news of one topic cost nothing to those who follow others. */
export interface Topics {
  /** Returns the way out. */
  listen(topic: string, listener: () => void): () => void
  tell(topic: string): void
}

/**
 * After its uploads a device asks for a number and takes no rows until a checkpoint carries that
 * number or a higher one: such a checkpoint holds what it uploaded. Uploads are applied before
 * they are answered, so one rising number for the whole server is enough.
 */
export interface WriteCheckpoints {
  current(): number
  /** For a device of this user, whose streams hear of it. */
  next(userId: string): number
  onNext(userId: string, listener: () => void): () => void
}

export interface SyncGrant {
  readonly userId: string
  /** Epoch ms. */
  readonly expiresAt: number
  /** Aborts when the user signs out. */
  readonly signedOut?: AbortSignal
}

export interface SyncSources {
  readonly store: Store
  readonly ops: OpReader
  /** Tells the name of each bucket that changed. */
  readonly changes: Topics
  readonly writeCheckpoints: WriteCheckpoints
  /** How often an idle stream says how long its token still holds. */
  readonly keepAliveMs: number
}

/** A bucket that a device follows. */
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
    // A server that was set up afresh has other names, so devices start over instead of failing.
    const wireName = `${store.databaseId.slice(0, 8)}:${name}`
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

/** Lets a stream sleep until something happens, or for some time. */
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
 * The lines that one device gets, as BSON documents: a checkpoint, the data up to it, and so on
 * with every change, until the token runs out. Nothing is read before it is asked for, so a slow
 * device costs no memory.
 */
export async function* syncLines(
  sources: SyncSources,
  { userId, expiresAt }: SyncGrant,
  request: SyncRequest,
  signal: AbortSignal,
  pace: Pick<LinePace, "size">,
): AsyncGenerator<Buffer, void, undefined> {
  const { store, ops, changes, writeCheckpoints, keepAliveMs } = sources
  // After a restart all devices come at once, each with hundreds of notes.
  await nextTurn()
  const line = (document: object) => Buffer.from(serialize(document))
  const spaces = spacesOfUser(store, userId)
  const followed = followedBuckets(sources, request, spaces, userId)

  /** Bodies of unknown and of foreign objects are empty. */
  const readState = ({ name, objectId }: Followed): BucketState =>
    objectId !== undefined && !spaces.includes(spaceOfObject(store).get(objectId) ?? "")
      ? emptyBucket
      : ops.bucket(name)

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
    // A device would take half of a merge or a paste for what somebody wanted.
    await whenWhole(store, userId)
    for (const bucket of followed.values()) bucket.state = readState(bucket)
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
          const left = Math.max(0, expiresAt - now)
          yield line({ token_expires_in: Math.floor(left / 1000) })
          if (left === 0) return
          tokenLineAt = now + Math.min(keepAliveMs, left)
        }
        if (changed.size > 0 || !isAcknowledged) break
        await alarm.sleep(tokenLineAt - Date.now())
        if (signal.aborted) return
      }

      await whenWhole(store, userId)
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
