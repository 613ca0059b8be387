import { blockRowFromServer, type HitBlockRow, toJsonText } from "#exchange/rowMappers.ts"
import { AppError } from "#model/errors/appError.ts"
import type { LineCloseness } from "#model/find/lineSearch.ts"
import { parseArticleUrl } from "#model/links/articles.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { type ApiAnswer, apiFetch, apiRequest, isServerBusy } from "./apiClient.ts"

/** Questions about notes whose bodies are not on this device. */
const readEndpoint = async (
  name: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<ApiAnswer["body"]> => {
  const failed = () => new AppError("errors.searchFailed")
  const answer = await apiRequest(
    `/api/read/${name}`,
    {
      method: "POST",
      credentials: "same-origin",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
      signal,
    },
    { offline: () => new AppError("errors.searchOffline"), busy503: true, notJson: failed },
  )
  if (!answer.ok) throw failed()
  return answer.body
}

/**
 * For optional parts of a screen: null for every failure, and only a busy server is shown to the
 * user.
 */
const softRead = async (
  name: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<ApiAnswer["body"] | null> => {
  try {
    return await readEndpoint(name, body, signal)
  } catch (error) {
    if (isServerBusy(error)) throw error
    return null
  }
}

/** A block that matched the search. The server may add further members. */
export interface ServerHit {
  readonly id: string
  readonly object_id: string
  readonly part: string
  readonly text: string
  /** JSON text. */
  readonly content: string
  readonly title?: string
  readonly [member: string]: unknown
}

/** Hits together with the blocks above them. */
export interface HitsInContext {
  readonly rows: ServerHit[]
  readonly ancestors: HitBlockRow[]
}

const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])

const texts = (value: unknown): string[] | null =>
  Array.isArray(value) ? value.filter(entry => typeof entry === "string") : null

const hitsOf = (body: ApiAnswer["body"] | null): ServerHit[] =>
  records(body?.rows).map(
    row => ({ ...row, content: toJsonText(row.content) ?? "[]" }) as unknown as ServerHit,
  )

const hitsInContext = (body: ApiAnswer["body"] | null): HitsInContext => ({
  rows: hitsOf(body),
  ancestors: records(body?.ancestors).map(blockRowFromServer),
})

export const searchBlocks = async ({
  query,
  limit,
  signal,
}: {
  query: string
  limit: number
  signal?: AbortSignal
}): Promise<{ rows: ServerHit[] }> => ({
  rows: hitsOf(await readEndpoint("search", { query, limit }, signal)),
})

/** How many hits a note has, and how close the best one is. Servers before 2027 don't say the latter. */
export interface HitCount {
  readonly object_id: string
  readonly n: number
  readonly closeness?: LineCloseness
}

export const searchGroups = async (args: { query: string }): Promise<{ groups: HitCount[] }> => {
  const { groups } = await readEndpoint("search-groups", args)
  return { groups: records(groups) as unknown as HitCount[] }
}

export const searchInObjects = async (args: {
  query: string
  objectIds: readonly string[]
  perNote: number
}): Promise<HitsInContext> => hitsInContext(await readEndpoint("search-in", args))

export const unlinkedMentions = async (args: {
  objectId: string
  names: readonly string[]
  /** The names of all notes that contain one of `names`. */
  longerNames: readonly string[]
  limit: number
}): Promise<HitsInContext> => hitsInContext(await softRead("unlinked-mentions", args))

export const notePreviews = async (args: {
  objectIds: readonly string[]
  max: number
}): Promise<{ previews: Readonly<Record<string, unknown>> }> => {
  const body = await softRead("previews", args)
  return { previews: isRecord(body?.previews) ? body.previews : {} }
}

/** The days whose notes have content. If the server can't be asked, these are all of them. */
export const calendarContent = async ({
  objectIds,
}: {
  objectIds: readonly string[]
}): Promise<{ ids: readonly string[] }> => {
  const body = await softRead("calendar-content", { objectIds })
  return { ids: texts(body?.ids) ?? objectIds }
}

export const relatedNotes = async ({
  objectId,
  limit,
  signal,
}: {
  objectId: string
  limit: number
  signal?: AbortSignal
}): Promise<{ result: ApiAnswer["body"] | null }> => ({
  result: await softRead("related", { objectId, limit }, signal),
})

/** If the server can't be asked, every live object counts as having notes. */
export const objectsWithNotesContent = async (
  liveObjectIds: () => Promise<string[]>,
): Promise<{ objectIds: string[]; fallback?: true }> => {
  const objectIds = texts((await softRead("notes-with-content", {}))?.objectIds)
  return objectIds ? { objectIds } : { objectIds: await liveObjectIds(), fallback: true }
}

/** What the article service tells about one of its articles; null for any other address. */
export const requestArticlePreview = async (
  link: string,
): Promise<(ApiAnswer["body"] & { readonly articleId: string }) | null> => {
  // Only addresses of the article service are sent, since the server opens the address that it
  // gets.
  const article = parseArticleUrl(link)
  if (!article) return null
  try {
    const response = await apiFetch(
      `/api/zevrin/preview?url=${encodeURIComponent(article.url)}`,
      { credentials: "same-origin" },
      { timeoutMs: 8000 },
    )
    const body: unknown = response.ok ? await response.json() : null
    return isRecord(body) && typeof body.articleId === "string"
      ? { ...body, articleId: body.articleId }
      : null
  } catch {
    return null
  }
}
