import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { failure } from "../http/exchange.ts"

/** What a device asks for when it opens a stream. */
export interface SyncRequest {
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
export const defaultPriority = 3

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
