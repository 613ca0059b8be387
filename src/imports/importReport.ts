/** Prepares the server's report about a package for display. */

import type { ImportProgress } from "#exchange/importSources.ts"
import { inBrackets } from "#model/i18n/punctuation.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf, textsIn } from "#shared/lib/textOf.ts"
import { formatFileSize } from "../shared/lib/downloads.ts"

/**
 * `detail` is a record but its values are unchecked, so readers test the type of a value before
 * they use it.
 */
interface ImportProblem {
  readonly code: string
  readonly detail: Readonly<Record<string, unknown>>
}

/**
 * Serves as the defaults and as the source of the type. The casts widen literals such as `null`
 * and `[]`, which would otherwise give types too narrow for real reports.
 */
const emptyReport = {
  sourceTag: null as string | null,
  notes: 0,
  blocks: 0,
  trashed: 0,
  /** Notes that were deleted here. They stay away, or come back if the user wants them. */
  deletedNotes: 0,
  bringsBack: false,
  mergedDays: 0,
  renamed: [] as readonly { readonly from: string; readonly to: string }[],
  droppedAliases: [] as readonly unknown[],
  assets: 0,
  remoteImages: 0,
  imagesFailed: 0,
  classes: 0,
  settings: false,
  replacesHome: false,
  problems: [] as readonly ImportProblem[],
  /** The numbers of all problems by their codes, also of those that aren't listed. */
  problemCounts: {} as Readonly<Record<string, number>>,
}

/**
 * Both counts are missing from the defaults because they fall back to the lengths of the lists.
 */
export type ImportJobReport = Readonly<
  typeof emptyReport & { renamedCount: number; problemCount: number }
>

/**
 * Gives a list of one or none, so that `flatMap` drops malformed entries.
 */
const problemOf = (value: unknown): ImportProblem[] =>
  isRecord(value) && typeof value.code === "string"
    ? [{ code: value.code, detail: isRecord(value.detail) ? value.detail : {} }]
    : []

export const readImportReport = (stored: unknown): ImportJobReport | null => {
  if (!isRecord(stored)) return null
  // Stored fields win over the defaults, even if they hold null. The lists are therefore checked
  // again below.
  const report = { ...emptyReport, ...(stored as Partial<ImportJobReport>) }
  const problems = Array.isArray(report.problems) ? report.problems.flatMap(problemOf) : []
  const renamed = Array.isArray(report.renamed) ? report.renamed.filter(isRecord) : []
  // A stored count wins over the length of its list: with 500 stored and 20 problems listed,
  // `problemCount` is 500.
  return {
    ...report,
    problems,
    renamed: renamed as unknown as ImportJobReport["renamed"],
    droppedAliases: Array.isArray(report.droppedAliases) ? report.droppedAliases : [],
    renamedCount: report.renamedCount ?? renamed.length,
    problemCount: report.problemCount ?? problems.length,
  }
}

export const imageProblem = "image_not_moved"

/**
 * The order here is the order of the groups in `listed`.
 */
const listedCodes = [
  "file_too_large",
  "note_too_long",
  "item_too_long",
  "asset_too_large",
  imageProblem,
  "file_not_moved",
  "image_unused",
  "encoding_guessed",
] as const
const warningKinds = ["html"] as const

/**
 * A problem lands in one group at most, since the listed codes and the warning codes don't
 * overlap.
 */
interface ProblemGroups {
  readonly listed: readonly {
    readonly code: (typeof listedCodes)[number]
    readonly items: readonly string[]
    /**
     * Can be larger than the number of items, as it also counts problems that aren't listed.
     */
    readonly count: number
    /** The size limit that these files exceed. */
    readonly limit: number | null
  }[]
  readonly warnings: readonly {
    readonly warning: (typeof warningKinds)[number]
    readonly count: number
    readonly samples: readonly string[]
  }[]
  readonly others: readonly ImportProblem[]
}

/**
 * Prefers the name to the path, and falls back to the URL if neither is a string.
 */
const importProblemLabel = ({ detail }: ImportProblem): string => {
  const name = [detail.name, detail.path].find(text => typeof text === "string")
  if (name === undefined) return textOf(detail.url)
  return typeof detail.size === "number"
    ? name + inBrackets(formatFileSize(detail.size))
    : String(name)
}

/**
 * A missing limit counts as a value of its own: 10 and 10 give 10, but 10 and none give null, as
 * do 10 and 20.
 */
const sharedLimit = (problems: readonly ImportProblem[]): number | null => {
  const limits = new Set(
    problems.map(({ detail }) => (Number.isFinite(detail.limit) ? Number(detail.limit) : null)),
  )
  return limits.size === 1 ? [...limits][0]! : null
}

const warningCodes = (kind: string) => [`logseq_${kind}`, `obsidian_${kind}`]

export const groupImportProblems = ({
  problems,
  problemCounts,
}: Pick<ImportJobReport, "problems" | "problemCounts">): ProblemGroups => {
  const known = new Set<string>([...listedCodes, ...warningKinds.flatMap(warningCodes)])
  return {
    listed: listedCodes.flatMap(code => {
      const own = problems.filter(problem => problem.code === code)
      if (own.length === 0) return []
      // A code that occurs only in `problemCounts` gets no group, because there would be no items
      // to show.
      const count = problemCounts[code] ?? own.length
      return [{ code, items: own.map(importProblemLabel), count, limit: sharedLimit(own) }]
    }),
    warnings: warningKinds.flatMap(warning => {
      const own = problems.filter(({ code }) => warningCodes(warning).includes(code))
      // A problem without a number counts once, so one with `count` 3 and one without give 4.
      const count = own.reduce(
        (sum, { detail }) => sum + (typeof detail.count === "number" ? detail.count : 1),
        0,
      )
      const samples = own.flatMap(({ detail }) => textsIn(detail.samples))
      // Warnings whose counts add up to 0 are dropped. They don't appear in `others` either, since
      // their codes are known.
      return count > 0 ? [{ warning, count, samples }] : []
    }),
    others: problems.filter(({ code }) => !known.has(code)),
  }
}

export const imageMoveFailed = ({ imagesStage }: ImportProgress): boolean =>
  imagesStage === "failed" || imagesStage === "stopped"

/**
 * Null means that the numbers aren't known yet. Failed pictures are taken as part of `imagesDone`:
 * with 10 in total, 8 done and 3 of them failed, 2 + 3 = 5 are missing.
 */
export const missingImageCount = (progress: ImportProgress): number | null => {
  const { imagesTotal, imagesDone, imagesFailed = 0 } = progress
  if (imagesTotal === undefined || imagesDone === undefined) return null
  return Math.max(0, imagesTotal - imagesDone + imagesFailed)
}
