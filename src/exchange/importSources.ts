/** The applications that notes can be imported from, and the server's reports on an import. */
import type { MessageKey } from "#model/i18n/messages.ts"
import { isImagePath } from "#model/links/httpUrl.ts"
import { serverStopped } from "./serverTerms.ts"

interface ImportSource {
  readonly label: MessageKey
  readonly hint: MessageKey
  /** The `accept` of the file picker. Null if the user picks a whole folder. */
  readonly accept: string | null
}

export const importSources = {
  "plenk-os": {
    label: "imports.sourcePlenkOs",
    hint: "imports.sourcePlenkOsHint",
    accept: ".zip,application/zip",
  },
  tamblesorin: {
    label: "imports.sourceQwd",
    hint: "imports.sourceQwdHint",
    accept: ".json,application/json",
  },
  logseq: { label: "imports.sourceLogseq", hint: "imports.sourceLogseqHint", accept: null },
  obsidian: { label: "imports.sourceObsidian", hint: "imports.sourceObsidianHint", accept: null },
  flomo: {
    label: "imports.sourceFlomo",
    hint: "imports.sourceFlomoHint",
    accept: ".zip,application/zip",
  },
} as const satisfies Record<string, ImportSource>

export type ImportSourceId = keyof typeof importSources

export type FolderSource = {
  [Id in ImportSourceId]: (typeof importSources)[Id]["accept"] extends null ? Id : never
}[ImportSourceId]

export const importSourceIds = Object.keys(importSources) as readonly ImportSourceId[]

export const isImportSource = (id: unknown): id is ImportSourceId =>
  typeof id === "string" && Object.hasOwn(importSources, id)

export const isFolderSource = (id: ImportSourceId): id is FolderSource =>
  importSources[id].accept === null

export type ReadableSource = Exclude<ImportSourceId, "tamblesorin">

/** False for the one source whose file format isn't known yet: its imports are refused. */
export const canReadSource = (id: ImportSourceId): id is ReadableSource => id !== "tamblesorin"

export const maxImportBytes = 1024 ** 3

/** Whether a file of a folder is a note in Markdown or plain text. */
export const isNotePath = (path: string): boolean => /\.(?:md|markdown|txt)$/i.test(path)

/** Whether a file of a folder is a picture that comes along with its notes. */
export const isPicturePath = (path: string): boolean => isImagePath(path) || /\.svg$/i.test(path)

/** Larger notes aren't imported. */
export const maxNoteBytes = 1024 ** 2
export const maxDrawingBytes = 20 * 1024 ** 2

/** The most lines in a note. A longer one would hold up other requests, and nobody could edit it. */
export const maxNoteLines = 10_000

/** The largest `manifest.json`, which describes a package, in bytes. */
export const maxManifestBytes = 32 * 1024 ** 2

export type ImportJobStatus =
  "uploading" | "checking" | "ready" | "importing" | "done" | "failed" | "rejected"

export interface ImportProgress {
  readonly stage?: "assets" | "notes" | "blocks"
  readonly assetsDone?: number
  readonly assetsTotal?: number
  readonly notesDone?: number
  readonly notesTotal?: number
  readonly blocksDone?: number
  readonly blocksTotal?: number
  /** The notes of an import can be done while its images are still on their way. */
  readonly imagesStage?: "moving" | "done" | "failed" | "stopped"
  readonly imagesDone?: number
  readonly imagesTotal?: number
  readonly imagesFailed?: number
}

/** Why an import was refused or stopped. Each reason has a message. */
const importReasonCodes = [
  "not_plenkos_export",
  "newer_version",
  "corrupt_package",
  "not_tamblesorin_export",
  "not_logseq_graph",
  "not_obsidian_vault",
  "not_flomo_export",
  "not_zip",
  "bad_zip",
  "too_many_files",
  "too_large",
  "suspicious_compression",
  "unsafe_path",
  "empty_package",
  "too_big_to_process",
  "format_unknown",
  "package_gone",
  serverStopped,
] as const

export type ImportReason = (typeof importReasonCodes)[number]

export const importFailureMessage = (code: string | null): { readonly key: MessageKey } => {
  const known = importReasonCodes.find(reason => reason === code)
  return { key: `imports.reason.${known ?? "other"}` }
}

interface StoppedJob {
  readonly status: ImportJobStatus
  readonly confirmedAt: number | string | null
  readonly error: string | null
}

export const canContinueImport = ({ status, confirmedAt, error }: StoppedJob): boolean =>
  status === "failed" &&
  (confirmedAt !== null || error === serverStopped) &&
  error !== "too_big_to_process"

const activeStatuses = new Set<ImportJobStatus>(["uploading", "checking", "ready", "importing"])

export const isActiveImport = ({ status }: { readonly status: ImportJobStatus }): boolean =>
  activeStatuses.has(status)
