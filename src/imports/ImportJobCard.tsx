/*
 * Draws the card of one import job: its file, its state, the report about its content and the
 * buttons that fit. The job's status leads: it selects the view of the state and decides whether
 * the report and the cancel button appear. An upload running on this page counts only if it
 * belongs to this job. Actions go through the parent's run callback to the server requests, and
 * the card itself remembers just whether deleted notes should be brought back. The progress bar
 * and the folding list are also used by the card for a choice that isn't uploaded yet.
 */
import { LoaderCircle } from "lucide-react"
import { type ReactNode, useId, useState } from "react"
import {
  canContinueImport,
  type ImportJobStatus,
  type ImportProgress,
  importFailureMessage,
  isFolderSource,
  maxNoteBytes,
  maxNoteLines,
} from "#exchange/importSources.ts"
import { serverStopped } from "#exchange/serverTerms.ts"
import { timeStampLabel } from "#model/dates/dayLabels.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatStorageSize, maxImageBytes } from "#model/links/mediaFiles.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { clamp01 } from "#shared/lib/clamp.ts"
import { ProgressBar } from "../shared/controls/Placeholders.tsx"
import { formatFileSize } from "../shared/lib/downloads.ts"
import type { ImportJob, ImportUploadState } from "./importJobs.ts"
import {
  groupImportProblems,
  type ImportJobReport,
  imageMoveFailed,
  imageProblem,
  missingImageCount,
} from "./importReport.ts"
import { cancelImport, confirmImport, continueImport } from "./importRequests.ts"
import { hasImportResumeRecord, ownUpload } from "./importUpload.ts"

interface ImportProgressBarProps {
  /** From 0 to 1. */
  readonly value: number
  /**
   * Names the bar and is also the visible line below it.
   */
  readonly label: string
}

export const ImportProgressBar = ({ value, label }: ImportProgressBarProps) => {
  // Values outside the range are cut off first, so a count that runs past its total can't push the
  // bar beyond 100. A value of 0.456 gives 46.
  const percent = Math.round(clamp01(value) * 100)
  return (
    <div className="grid gap-1.5">
      <ProgressBar percent={percent} label={label} />
      <p className="text-compact text-muted-foreground tabular-nums">{label}</p>
    </div>
  )
}

interface ImportDetailsListProps {
  readonly summary: string
  readonly items: readonly ReactNode[]
  /** The kind of problem that these files have. */
  readonly problem?: string
}

/**
 * A folded list with a limited height, so long reports don't stretch the page. The position serves
 * as the key, because entries can be equal and have no ids of their own.
 */
export const ImportDetailsList = ({ summary, items, problem }: ImportDetailsListProps) => (
  <details data-import-problem={problem} className="text-compact">
    <summary className="cursor-pointer text-muted-foreground hover:text-foreground touch:py-2.5">
      {summary}
    </summary>
    <ul className="mt-1 max-h-48 overflow-y-auto rounded-md bg-secondary/50 px-3 py-2 [overflow-wrap:anywhere]">
      {items.map((item, index) => (
        <li key={index}>{item}</li>
      ))}
    </ul>
  </details>
)

/**
 * The report's counts as sentences, with zero counts and unset options left out. The caller uses
 * the sentences as React keys, so no two of them may be equal. Failed images get a line only if
 * there are more than the list of problems already tells: with 5 failed and 5 listed there is
 * none, with 7 failed the line says 7.
 */
const summaryLines = (report: ImportJobReport, listedImages: number): string[] => {
  const { notes, blocks, sourceTag, imagesFailed, replacesHome, settings, bringsBack } = report
  // Returns a list of one or no sentence, so that spreading it adds nothing for a count of zero.
  const counted = (key: MessageKey, count: number) => (count > 0 ? [translate(key, { count })] : [])
  return [
    translate("imports.reportNotes", {
      count: notes,
      v0: translate("imports.reportLines", { count: blocks }),
    }),
    ...counted("imports.reportTrashed", report.trashed),
    ...counted(bringsBack ? "imports.reportBack" : "imports.reportDeleted", report.deletedNotes),
    ...counted("imports.reportMergedDays", report.mergedDays),
    ...(sourceTag ? [translate("imports.reportSourceTag", { v0: sourceTag })] : []),
    ...counted("imports.reportAssets", report.assets),
    ...counted("imports.reportRemoteImages", report.remoteImages),
    ...(imagesFailed > listedImages ? counted("imports.reportImagesFailed", imagesFailed) : []),
    ...(replacesHome ? [translate("imports.reportHome")] : []),
    ...(settings ? [translate("imports.reportSettings")] : []),
  ]
}

/** The limits that the texts about problems name. */
const problemLimits: Readonly<Record<string, string | number>> = {
  file_too_large: formatStorageSize(maxNoteBytes),
  asset_too_large: formatStorageSize(maxImageBytes),
  note_too_long: maxNoteLines,
}

/**
 * Shows the sentences first, then the renamed notes, and then the problems in the groups that
 * groupImportProblems makes. Problems without a text of their own are listed together by their
 * codes.
 */
const ImportReportView = ({ report }: { readonly report: ImportJobReport }) => {
  const { renamed, renamedCount, droppedAliases, problems, problemCount } = report
  const { listed, warnings, others } = groupImportProblems(report)
  // Zero if no image problem is listed. summaryLines needs it to avoid telling of the same images
  // twice.
  const listedImages = listed.find(({ code }) => code === imageProblem)?.count ?? 0
  // The report can count more problems than it contains. With 520 counted and 500 contained, the
  // last line tells of the other 20.
  const unlisted = problemCount - problems.length
  return (
    <div data-import-report="" className="grid grid-cols-1 gap-1.5">
      <ul className="text-compact">
        {summaryLines(report, listedImages).map(line => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      {renamedCount > 0 && (
        <ImportDetailsList
          summary={translate("imports.reportRenamed", { count: renamedCount })}
          items={renamed.map(({ from, to }) => `${from} → ${to}`)}
        />
      )}
      {droppedAliases.length > 0 && (
        <p className="text-compact text-muted-foreground">
          {translate("imports.reportAliases", { count: droppedAliases.length })}
        </p>
      )}
      {listed.map(({ code, items, count, limit }) => {
        // The usual text names the limit for notes. If the problem came with another limit or
        // none, that number would be wrong, so a text of its own is used.
        const isUnknown = code === "file_too_large" && limit !== maxNoteBytes
        const key = isUnknown ? "imports.problem.file_too_large_unknown" : `imports.problem.${code}`
        // A code without an entry in problemLimits gets an empty value, as its text has no limit
        // to name.
        const params = { count, v0: problemLimits[code] ?? "" }
        return (
          <ImportDetailsList
            key={code}
            problem={code}
            summary={translate(key as MessageKey, params)}
            items={items}
          />
        )
      })}
      {warnings.map(({ warning, count, samples }) => (
        <ImportDetailsList
          key={warning}
          problem={warning}
          summary={translate(`imports.warning.${warning}`, { count })}
          items={samples}
        />
      ))}
      {others.length > 0 && (
        <ImportDetailsList
          summary={translate("imports.reportProblems", { count: others.length })}
          items={others.map(({ code }) => code)}
        />
      )}
      {unlisted > 0 && (
        <p data-import-unlisted="" className="text-compact text-muted-foreground">
          {translate("imports.reportUnlisted", { count: unlisted })}
        </p>
      )}
    </div>
  )
}

/**
 * The divisor is at least 1, so 0 of 0 gives 0 instead of NaN. Counts that the progress doesn't
 * have yet are treated as 0 of 1.
 */
const ratio = (done = 0, total = 1): number => done / Math.max(1, total)

/** The progress from 0 to 1. Most of the time is needed for the blocks. */
const importedShare = (progress: ImportProgress): number => {
  // Each stage has its own stretch of the bar: assets up to 0.2, notes up to 0.4 and blocks the
  // rest. With 50 of 100 notes the share is 0.2 + 0.2 × 0.5 = 0.3, and with half of the blocks it
  // is 0.7. The stretches must join, or the bar would jump when the stage changes.
  const { stage, assetsDone, assetsTotal, notesDone, notesTotal, blocksDone, blocksTotal } =
    progress
  if (stage === "assets") return 0.2 * ratio(assetsDone, assetsTotal)
  if (stage === "notes") return 0.2 + 0.2 * ratio(notesDone, notesTotal)
  // Any other stage gets a small fixed share, so the bar isn't quite empty before the counting
  // starts.
  return stage === "blocks" ? 0.4 + 0.6 * ratio(blocksDone, blocksTotal) : 0.02
}

const Line = ({ children }: { readonly children: ReactNode }) => (
  <p className="text-compact">{children}</p>
)

const Failure = ({ children }: { readonly children: ReactNode }) => (
  <p className="text-compact text-destructive">{children}</p>
)

interface JobProps {
  readonly job: ImportJob
}

/**
 * With an upload state this page is sending the file, and the bar follows the bytes. Without one
 * the job is still waiting for data, and the text depends on whether there is a record for
 * resuming it.
 */
const Uploading = ({ job, upload }: JobProps & { readonly upload: ImportUploadState | null }) => {
  if (upload) {
    const { sent, total } = upload
    const params = { v0: formatFileSize(sent), v1: formatFileSize(total) }
    return <ImportProgressBar value={sent / total} label={translate("imports.uploading", params)} />
  }
  const isOurs = hasImportResumeRecord(job.id)
  // A folder has its own text, as the card offers no button for resuming one.
  const stopped = isFolderSource(job.source)
    ? "imports.uploadStoppedFolder"
    : "imports.uploadStopped"
  return <Line>{translate(isOurs ? stopped : "imports.uploadElsewhere")}</Line>
}

/**
 * Tells why an import failed and, if it can't go on, that what was already imported has stayed.
 */
const Failed = ({ job }: JobProps) => {
  const { progress, report, confirmedAt, error } = job
  // For an import that can go on, how far it came says more than the error. If the server stopped,
  // its own message is shown instead, although the button for continuing still appears.
  if (canContinueImport(job) && error !== serverStopped) {
    const { notesDone = 0, notesTotal = 0 } = progress
    return <Failure>{translate("imports.failedMidway", { v0: notesDone, v1: notesTotal })}</Failure>
  }
  // If the import gave its notes a tag, the text names it, so that the user can find what was
  // kept. That text needs a confirmed import, as nothing is imported before.
  const tag = report?.sourceTag
  return (
    <>
      <Failure>{translate(importFailureMessage(error).key)}</Failure>
      {confirmedAt !== null && !canContinueImport(job) && (
        <p data-import-failed-kept="" className="text-compact">
          {tag ? translate("imports.failedKeptTag", { v0: tag }) : translate("imports.failedKept")}
        </p>
      )}
    </>
  )
}

/**
 * The job can be done while its images are still being moved. That is why this view has a progress
 * bar and a message about failed images of its own.
 */
const Done = ({ job }: JobProps) => {
  const { progress, report, finishedAt, createdAt } = job
  const { imagesStage, imagesDone = 0, imagesTotal = 0 } = progress
  // If the number of missing images is 0 although moving them failed, a text without a number is
  // used.
  const missing = missingImageCount(progress)
  // Falls back to the time of creation if the job has no time for its end.
  const at = timeStampLabel(finishedAt ?? createdAt)
  return (
    <>
      <Line>{translate("imports.doneAt", { v0: at, count: report?.notes ?? 0 })}</Line>
      {imagesStage === "moving" && (
        <ImportProgressBar
          value={ratio(imagesDone, imagesTotal)}
          label={translate("imports.imagesMoving", { v0: imagesDone, v1: imagesTotal })}
        />
      )}
      {imageMoveFailed(progress) && (
        <p data-import-images-failed="" className="text-compact">
          {missing
            ? translate("imports.imagesFailed", { count: missing })
            : translate("imports.imagesFailedSome")}
        </p>
      )}
    </>
  )
}

export const LookingThrough = () => (
  <p className="flex items-center gap-2 text-compact text-muted-foreground">
    <LoaderCircle aria-hidden className="size-4 animate-spin" />
    {translate("imports.checking")}
  </p>
)

/**
 * Selects the view for the status. The upload passed in must already be limited to this job, as
 * Uploading takes any state for its own.
 */
const Status = ({ job, upload }: JobProps & { readonly upload: ImportUploadState | null }) => {
  const { status, progress, error } = job
  if (status === "uploading") return <Uploading job={job} upload={upload} />
  if (status === "rejected") return <Failure>{translate(importFailureMessage(error).key)}</Failure>
  if (status === "failed") return <Failed job={job} />
  if (status === "done") return <Done job={job} />
  if (status === "checking") return <LookingThrough />
  // This leaves "ready" without a line here. The report and the button for confirming speak for
  // it.
  if (status !== "importing") return null
  // Missing counts become 0, so the label has numbers from the start.
  const { assetsDone = 0, assetsTotal = 0, notesDone = 0, notesTotal = 0 } = progress
  const params = { v0: assetsDone, v1: assetsTotal, v2: notesDone, v3: notesTotal }
  return (
    <ImportProgressBar
      value={importedShare(progress)}
      label={translate("imports.importing", params)}
    />
  )
}

/**
 * In the other states a report isn't shown even if the job has one.
 */
const withReport = new Set<ImportJobStatus>(["ready", "importing", "done", "failed"])
/**
 * A running import isn't among these, so it has no cancel button. For a rejected job the same
 * request serves to dismiss the card, and just the label differs.
 */
const cancellable = new Set<ImportJobStatus>(["uploading", "checking", "ready", "rejected"])

interface ImportJobCardProps extends JobProps {
  readonly upload: ImportUploadState | null
  /**
   * Disables the buttons and the checkbox while an action is running.
   */
  readonly busy: boolean
  /**
   * Takes a function and not a promise, so the parent decides when the request starts.
   */
  readonly run: (action: () => Promise<void>) => void
  /** Asks the user for the file whose upload was interrupted. */
  readonly resume: () => void
}

export const ImportJobCard = ({ job, upload, busy, run, resume }: ImportJobCardProps) => {
  const { id, status, fileName, size, report, source } = job
  // Null if the upload on this page belongs to another job or there is none. The card then shows
  // the job as interrupted or uploading elsewhere.
  const ownProgress = ownUpload(job, upload)
  const isUploadingHere = ownProgress !== null
  // The choice stays in this card until the import is confirmed and is sent with that request. It
  // starts unchecked, so deleted notes come back only if the user asks for it. It isn't the flag
  // of the same name in the report, which decides the wording there.
  const [bringsBack, setBringsBack] = useState(false)
  // Several cards can be on the page, so the label needs an id that no other card uses.
  const bringBackId = useId()
  // Resuming needs an unfinished upload that this page isn't already sending, a single file as the
  // source and a record of how to go on. The button then asks for the file again through the
  // resume callback.
  const canResume =
    status === "uploading" &&
    !isUploadingHere &&
    !isFolderSource(source) &&
    hasImportResumeRecord(id)
  // The report, the checkbox and the buttons each check the status themselves. Cancelling is
  // hidden while this page is sending the file, even though the status would allow it.
  return (
    <div
      data-import-status={status}
      className="grid max-w-140 gap-3 rounded-lg p-3.5 shadow-[inset_0_0_0_1px_var(--border)]"
    >
      <div className="flex items-baseline gap-3">
        <span title={fileName} className="min-w-0 flex-1 truncate font-medium">
          {fileName}
        </span>
        <span className="flex-none text-compact text-muted-foreground">{formatFileSize(size)}</span>
      </div>
      <Status job={job} upload={ownProgress} />
      {report && withReport.has(status) && <ImportReportView report={report} />}
      {status === "ready" && report !== null && report.deletedNotes > 0 && (
        <label htmlFor={bringBackId} className="flex items-center gap-2 text-compact">
          <Checkbox
            id={bringBackId}
            data-import-bring-back=""
            checked={bringsBack}
            disabled={busy}
            onCheckedChange={checked => setBringsBack(checked === true)}
          />
          {translate("imports.bringBack", { count: report.deletedNotes })}
        </label>
      )}
      <div className="flex flex-wrap gap-2 empty:hidden">
        {canResume && (
          <Button size="sm" look="primary" disabled={busy} onClick={resume}>
            {translate("imports.resume")}
          </Button>
        )}
        {status === "ready" && (
          <Button
            size="sm"
            look="primary"
            data-import-confirm=""
            disabled={busy}
            onClick={() => run(() => confirmImport(id, bringsBack))}
          >
            {translate("imports.confirm")}
          </Button>
        )}
        {canContinueImport(job) && (
          <Button
            size="sm"
            look="primary"
            disabled={busy}
            onClick={() => run(() => continueImport(id))}
          >
            {translate("imports.continue")}
          </Button>
        )}
        {cancellable.has(status) && !isUploadingHere && (
          <Button size="sm" disabled={busy} onClick={() => run(() => cancelImport(id))}>
            {translate(status === "rejected" ? "imports.dismiss" : "imports.cancel")}
          </Button>
        )}
      </div>
      {status === "ready" && (
        <p className="text-xs text-muted-foreground">{translate("imports.confirmWarning")}</p>
      )}
    </div>
  )
}
