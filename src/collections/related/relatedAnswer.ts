/** What the server says of related notes, and what the panel makes of it. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"

export interface RelatedItem {
  readonly objectId: string
  /** A few words of the note. */
  readonly preview: string
}

const statuses = ["ready", "pending", "too_short", "not_applicable"] as const

export interface RelatedAnswer {
  readonly status: (typeof statuses)[number]
  readonly items: readonly RelatedItem[]
}

export type RelatedProblem = "busy" | "offline" | "failed"

/** Null for what is no answer. */
export const parseRelatedResponse = (body: unknown): RelatedAnswer | null => {
  const status = isRecord(body) && statuses.find(each => each === body.status)
  if (!status) return null
  if (status !== "ready") return { status, items: [] }
  const { items } = body as { readonly items?: unknown }
  if (!Array.isArray(items)) return null
  const byId = new Map<string, RelatedItem>()
  for (const item of items) {
    if (!isRecord(item) || typeof item.objectId !== "string" || !item.objectId) continue
    if (byId.has(item.objectId)) continue
    const preview = textOf(item.preview)
    byId.set(item.objectId, { objectId: item.objectId, preview })
  }
  return { status, items: [...byId.values()] }
}

export interface ShownRelated {
  readonly objectId: string
  readonly answer: RelatedAnswer | null
  readonly problem: RelatedProblem | null
}

/** After a failure, what was known of the same note stays on the screen. */
export const nextRelatedShown = (
  shown: ShownRelated | null,
  objectId: string,
  outcome: RelatedAnswer | RelatedProblem,
): ShownRelated => {
  if (typeof outcome !== "string") return { objectId, answer: outcome, problem: null }
  const known = shown?.objectId === objectId ? shown.answer : null
  return { objectId, answer: known, problem: outcome }
}
