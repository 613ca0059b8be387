/**
 * A title can be a path: "Travel/Japan" is a child of "Travel". Slashes inside a web address, at the
 * ends of a title and next to each other separate nothing.
 */
import { titleKey } from "./titleKeys.ts"

/** The ranges of web addresses, as [start, end]. */
const urlRanges = (title: string): [number, number][] =>
  title.includes("://")
    ? [...title.matchAll(/[a-z][a-z\d+.-]*:\/\/\S*/gi)].map(match => [
        match.index,
        match.index + match[0].length,
      ])
    : []

/** The indexes of the slashes outside web addresses. */
const freeSlashes = (title: string): number[] => {
  const slashes: number[] = []
  let at = title.indexOf("/")
  if (at < 0) return slashes
  const urls = urlRanges(title)
  for (; at >= 0; at = title.indexOf("/", at + 1)) {
    if (!urls.some(([start, end]) => start <= at && at < end)) slashes.push(at)
  }
  return slashes
}

const isBlank = (text: string): boolean => text.trim() === ""

interface TitleSegments {
  readonly segments: readonly string[]
  /** The index of each separating slash. */
  readonly seps: readonly number[]
}

export const splitTitleSegments = (title: string): TitleSegments => {
  const segments: string[] = []
  const seps: number[] = []
  const slashes = freeSlashes(title)
  let start = 0
  let followsBlank = false
  slashes.forEach((slash, i) => {
    const pieceIsBlank = isBlank(title.slice(slash + 1, slashes[i + 1]))
    if (!followsBlank && !pieceIsBlank && !isBlank(title.slice(start, slash))) {
      segments.push(title.slice(start, slash).trim())
      seps.push(slash)
      start = slash + 1
    }
    followsBlank = pieceIsBlank
  })
  segments.push(title.slice(start).trim())
  return { segments, seps }
}

/** The parent keeps its trailing slash. */
export const splitTitleParent = (title: string): { parent: string; leaf: string } => {
  const last = splitTitleSegments(title).seps.at(-1)
  if (last === undefined) return { parent: "", leaf: title }
  return { parent: title.slice(0, last + 1), leaf: title.slice(last + 1).trimStart() }
}

/**
 * Whether two titles differ at most in the path above them, as "Places/Rome" and "Cities/Rome". Nobody has
 * worked on a note that only moved.
 */
export const isSameLeaf = (from: string, to: string): boolean =>
  splitTitleParent(from).leaf === splitTitleParent(to).leaf

/** After a web address a blank keeps the slash from becoming part of it. */
const appendSegment = (path: string, segment: string): string =>
  urlRanges(path).at(-1)?.[1] === path.length ? `${path} /${segment}` : `${path}/${segment}`

export const joinTitlePath = (segments: readonly string[]): string =>
  segments.length > 0 ? segments.reduce(appendSegment) : ""

export const titlePathKey = (title: string): string =>
  splitTitleSegments(title).segments.map(titleKey).join("/")

/** One level of a title's path. */
export interface TitleStep {
  /** The `titlePathKey` of `path`. */
  readonly key: string
  readonly label: string
  /** The title down to this level. */
  readonly path: string
}

export const stepsOfSegments = (segments: readonly string[]): TitleStep[] => {
  const steps: TitleStep[] = []
  for (const label of segments) {
    const above = steps.at(-1)
    steps.push(
      above
        ? {
            key: `${above.key}/${titleKey(label)}`,
            label,
            path: appendSegment(above.path, label),
          }
        : { key: titleKey(label), label, path: label },
    )
  }
  return steps
}

export const titlePathSteps = (title: string): TitleStep[] =>
  stepsOfSegments(splitTitleSegments(title).segments)

/** Marks the runs of a title's text that belong to its parent path, cutting the run that crosses it. */
export const dimTitlePrefix = <T extends { readonly text: string }>(
  title: string,
  runs: readonly T[],
): (T & { dim: boolean })[] => {
  let remaining = splitTitleParent(title).parent.length
  return runs.flatMap(run => {
    const dimmed = Math.min(remaining, run.text.length)
    remaining -= dimmed
    const parts = []
    if (dimmed > 0) parts.push({ ...run, text: run.text.slice(0, dimmed), dim: true })
    if (dimmed < run.text.length) parts.push({ ...run, text: run.text.slice(dimmed), dim: false })
    return parts
  })
}

/** A parent path without its trailing slash and blanks. */
const withoutSlash = (parent: string): string => parent.trimEnd().replace(/\/$/, "").trimEnd()

/** The parent path that a typed text names: all of "Travel/", "Travel" of "Travel/Jap". */
const typedParent = (typed: string): string => {
  const text = typed.trimEnd()
  return freeSlashes(text).at(-1) === text.length - 1
    ? text.slice(0, -1)
    : withoutSlash(splitTitleParent(text).parent)
}

/**
 * Ranks titles by the parent path in a typed text: 0 if the title lies under that path or the text
 * has none, else 1.
 */
export const rankByParentPath = (typed: string): ((title: string) => 0 | 1) => {
  const parent = typedParent(typed)
  if (isBlank(parent)) return () => 0
  const parentKey = titlePathKey(parent)
  return title => {
    const own = title.includes("/") ? withoutSlash(splitTitleParent(title).parent) : ""
    return own !== "" && titlePathKey(own) === parentKey ? 0 : 1
  }
}
