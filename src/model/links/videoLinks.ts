/*
 * Turns pasted video addresses into small references and stored references into player addresses,
 * and finds time stamps in text together with the video they belong to. `parseVideoUrl` chooses
 * the provider by host, then that provider's reader checks the id and adds a start time.
 * `videoPlayerUrl` tests a stored reference again with the same id patterns, since its members may
 * hold anything. Times are whole seconds throughout, both in references and in the runs of
 * `splitTimestamps`.
 */
import { textOf } from "#shared/lib/textOf.ts"
import type { Block, TreeView } from "../blocks/block.ts"
import { parseHttpUrl } from "./httpUrl.ts"
import { isVideoFileBlock } from "./mediaFiles.ts"
import { isOnHost, serviceHosts } from "./serviceHosts.ts"

interface VideoRef {
  readonly provider: "youtube" | "bilibili" | "vimeo"
  readonly videoId: string
  /** Whole seconds. */
  readonly start?: number
  /** The part of a Bilibili video, from 1. */
  readonly page?: number
}

/**
 * The id patterns are anchored at both ends and admit no `/`, `?`, `&` or `#`, which lets
 * `videoPlayerUrl` put an id into an address without escaping it.
 */
const youtubeId = /^[\w-]{11}$/
const bilibiliId = /^BV[A-Za-z0-9]{10}$/
const vimeoId = /^\d+$/

/**
 * Refuses NaN, fractions, negative numbers and integers too large to be exact; zero is valid.
 */
export const validSeconds = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0

/** Reads "90" as well as "1m30s". */
export const parseTimeOffset = (text: string | null | undefined): number | undefined => {
  // Each unit in the pattern is optional, so it would match an empty text as zero; the check of
  // `text` before it makes that undefined instead.
  const match = text && /^(?:(\d+)|(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s)?)$/.exec(text)
  if (!match) return undefined
  // Groups that took no part in the match count as 0, so one sum serves both notations: "90" fills
  // only `plain`, and "1m30s" gives 60 + 30.
  const [plain = 0, hours = 0, minutes = 0, seconds = 0] = match.slice(1).map(part => +(part ?? 0))
  const total = plain + hours * 3600 + minutes * 60 + seconds
  return validSeconds(total) ? total : undefined
}

/** "0:45" or "1:02:03". */
export const formatDuration = (seconds: unknown): string => {
  const value = typeof seconds === "number" ? Math.floor(seconds) : 0
  const total = validSeconds(value) ? value : 0
  const two = (part: number) => String(part).padStart(2, "0")
  const hours = Math.floor(total / 3600)
  const minutes = Math.floor(total / 60) % 60
  // Minutes are padded only after hours: 3723 gives "1:02:03", but 65 gives "1:05".
  return `${hours ? `${hours}:${two(minutes)}` : minutes}:${two(total % 60)}`
}

/** Addresses carry a time in the fragment too, written like a query. */
const fragmentTime = (url: URL): string | null => new URLSearchParams(url.hash.slice(1)).get("t")

/**
 * Compares with undefined because a start of 0 was written in the address and must be kept.
 */
const withStart = (ref: VideoRef, start: number | undefined): VideoRef =>
  start === undefined ? ref : { ...ref, start }

const youtubeRef = (url: URL, videoId: string | null | undefined): VideoRef | null => {
  if (!videoId || !youtubeId.test(videoId)) return null
  // The order is the precedence: `t`, then `start`, then the fragment. The first one that can be
  // read wins, even if it is 0.
  const times = [url.searchParams.get("t"), url.searchParams.get("start"), fragmentTime(url)]
  const start = times.map(parseTimeOffset).find(time => time !== undefined)
  return withStart({ provider: "youtube", videoId }, start)
}

const bilibiliRef = (url: URL, videoId: string | undefined): VideoRef | null => {
  if (!videoId || !bilibiliId.test(videoId)) return null
  const part = url.searchParams.get("p") ?? ""
  // Digits only, since `+part` alone would also accept forms such as "1e3". Page 0 becomes
  // undefined, and the member is then left out of the reference.
  const page = /^\d+$/.test(part) && Number.isSafeInteger(+part) && +part > 0 ? +part : undefined
  const time = url.searchParams.get("t") ?? ""
  // This time is plain seconds, possibly with a fraction, which is cut off: "12.7" gives 12. An
  // empty text fails the pattern; `+""` would have made it 0.
  const start = /^(?:\d+(?:\.\d+)?|\.\d+)$/.test(time) ? Math.floor(+time) : undefined
  const ref: VideoRef = { provider: "bilibili", videoId, ...(page && { page }) }
  return withStart(ref, validSeconds(start) ? start : undefined)
}

const vimeoRef = (url: URL, videoId: string | undefined): VideoRef | null =>
  videoId && vimeoId.test(videoId)
    ? withStart({ provider: "vimeo", videoId }, parseTimeOffset(fragmentTime(url)))
    : null

export const parseVideoUrl = (text: string): VideoRef | null => {
  const url = parseHttpUrl(text)
  if (!url) return null
  // Gives the first group of a pattern matched against the path, or undefined, which the readers
  // below treat as no video.
  const segment = (pattern: RegExp) => pattern.exec(url.pathname)?.[1]
  const { youtube, youtubeShort, bilibili, vimeo, vimeoPlayer } = serviceHosts
  // Hosts are compared whole, so a longer name that merely begins with a known host matches none
  // of these branches.
  if (isOnHost(url, youtubeShort)) return youtubeRef(url, segment(/^\/([^/]+)\/?$/))
  if (isOnHost(url, youtube, "www", "m")) {
    const watched = /^\/watch\/?$/.test(url.pathname)
    const id = watched
      ? url.searchParams.get("v")
      : segment(/^\/(?:shorts|embed|live)\/([^/]+)\/?$/)
    return youtubeRef(url, id)
  }
  if (isOnHost(url, bilibili, "www", "m")) {
    return bilibiliRef(url, segment(/^\/video\/([^/]+)\/?$/))
  }
  if (isOnHost(url, vimeoPlayer)) return vimeoRef(url, segment(/^\/video\/([^/]+)\/?$/))
  if (isOnHost(url, vimeo, "www")) return vimeoRef(url, segment(/^\/([^/]+)\/?$/))
  return null
}

/** The members of a `VideoRef` as a block stores them; anything may stand there. */
type StoredVideoRef = { readonly [Member in keyof VideoRef]?: unknown }

/** The address of a player that begins at once, or null when the stored video makes no sense. */
export const videoPlayerUrl = (ref: StoredVideoRef, startOverride?: number): string | null => {
  const id = textOf(ref.videoId)
  // An override of 0 still replaces the stored start, because `??` falls back only on null and
  // undefined.
  const time = startOverride ?? ref.start
  const start = validSeconds(time) ? time : null
  if (ref.provider === "youtube" && youtubeId.test(id)) {
    const from = start === null ? "" : `&start=${start}`
    return `https://www.${serviceHosts.youtube}/embed/${id}?autoplay=1&enablejsapi=1${from}`
  }
  if (ref.provider === "bilibili" && bilibiliId.test(id)) {
    // A missing or invalid page falls back to the first part, as the address always states one.
    const page = validSeconds(ref.page) && ref.page > 0 ? ref.page : 1
    const from = start === null ? "" : `&t=${start}`
    return `https://${serviceHosts.bilibiliPlayer}/player.html?bvid=${id}&p=${page}&autoplay=1${from}`
  }
  if (ref.provider === "vimeo" && vimeoId.test(id)) {
    const from = start === null ? "" : `#t=${start}s`
    return `https://${serviceHosts.vimeoPlayer}/video/${id}?autoplay=1${from}`
  }
  return null
}

/** "1:02:03" or "2:03", not inside a longer run of digits and colons. */
const timestamp = /(?<![\d:])(?:(\d{1,2}):([0-5]\d)|(\d{1,2})):([0-5]\d)(?![\d:])/g

export interface TimestampRun {
  readonly text: string
  /** Present when the run is a time stamp. */
  readonly seconds?: number
}

/** Splits a text at its time stamps. The runs together are the whole text again. */
export const splitTimestamps = (text: string): TimestampRun[] => {
  const runs: TimestampRun[] = []
  // `end` is where the last stamp stopped; text between it and the next match becomes a plain run.
  let end = 0
  for (const match of text.matchAll(timestamp)) {
    // "1:02:03" fills `hours` and `minutes`, whereas "2:03" fills only `shortMinutes`; its hours
    // default to 0, giving 2 * 60 + 3 = 123.
    const [stamp, hours = 0, minutes, shortMinutes, seconds] = match
    if (match.index > end) runs.push({ text: text.slice(end, match.index) })
    runs.push({
      text: stamp,
      seconds: +hours * 3600 + +(minutes ?? shortMinutes!) * 60 + +seconds!,
    })
    end = match.index + stamp.length
  }
  // An empty text still gives one empty run, so the result is never an empty list.
  if (end < text.length || !runs.length) runs.push({ text: text.slice(end) })
  return runs
}

/**
 * `search` starts at the beginning whatever `lastIndex` says; `test` on this shared global pattern
 * would carry its position over to the next call.
 */
export const hasTimestamp = (text: string): boolean => text.search(timestamp) >= 0

const isVideoBlock = (block: Block | undefined): boolean =>
  block?.kind === "video" || isVideoFileBlock(block)

/** The video that the time stamps of a block belong to: the nearest one above it. */
export const videoAncestor = (tree: TreeView, blockId: string): string | null => {
  const block = tree.blocks.get(blockId)
  // A block that is itself a video gets null, even if another video lies above it.
  if (isVideoBlock(block)) return null
  let parentId = block?.parentId
  // Climbs until a video is found; a block without a parent, or a parent absent from the tree,
  // ends the search with null.
  while (parentId) {
    const parent = tree.blocks.get(parentId)
    if (isVideoBlock(parent)) return parentId
    parentId = parent?.parentId
  }
  return null
}
