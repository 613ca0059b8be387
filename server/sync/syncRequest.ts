import { isRecord } from "#shared/lib/isRecord.ts"

/** What a device asks for when it opens a stream. */
export interface SyncRequest {
  /** The buckets that it has, and up to which operation. */
  readonly positions: ReadonlyMap<string, number>
  readonly includeDefaults: boolean
  readonly subscriptions: readonly Subscription[]
}

export interface Subscription {
  readonly stream: string
  readonly parameters: Readonly<Record<string, unknown>>
  readonly priority: number
}

/** Buckets of a lower number are sent first. */
export const defaultPriority = 3

type Json = Readonly<Record<string, unknown>>
const record = (value: unknown): Json => (isRecord(value) ? value : {})
const list = (value: unknown): readonly Json[] => (Array.isArray(value) ? value.map(record) : [])

/** Unknown members are ignored: newer clients send more. */
export const parseSyncRequest = (text: string): SyncRequest => {
  const request = record(JSON.parse(text))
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
