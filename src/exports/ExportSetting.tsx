/*
 * Shows the export section of the settings and leads the user from starting an export to
 * downloading it. The start button calls `beginExport`, whose progress and open question come back
 * through `exportStartStore`, while the jobs themselves come from `exportJobsStore`. What is shown
 * follows from these two stores and the current time, so this component keeps no state of its own.
 */
import { Download, LoaderCircle } from "lucide-react"
import { openSettingsDialog, settingsDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import { markdownLookups } from "#data/objects/findObjects.ts"
import { incompleteExport } from "#exchange/serverTerms.ts"
import { timeStampLabel } from "#model/dates/dayLabels.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { ProgressBar } from "#shared/controls/Placeholders.tsx"
import { Setting } from "#shared/controls/SettingsHeadings.tsx"
import { showToast } from "#shared/lib/toasts.ts"
import { formatFileSize } from "../shared/lib/downloads.ts"
import {
  downloadLibraryExport,
  type ExportJob,
  exportJobsStore,
  isExportDownloadable,
  libraryExportAvailability,
} from "./exportJobs.ts"
import {
  beginExport,
  cancelExport,
  exportStartStore,
  exportWithoutUnsent,
  type UnsentParts,
} from "./exportStart.ts"

/**
 * An incomplete export can still be downloaded, with a warning beside it. A job without a size
 * shows just its time, since the filter drops empty values along with their separator.
 */
const ReadyExport = ({ job }: { readonly job: ExportJob }) => (
  <div className="flex flex-wrap items-center gap-3">
    <Button
      data-export-download=""
      onClick={() => void downloadLibraryExport(job.id).catch(toastFailure)}
    >
      <Download aria-hidden />
      {translate("exports.download")}
    </Button>
    <span className="text-compact text-muted-foreground tabular-nums">
      {[timeStampLabel(job.createdAt), job.size && formatFileSize(job.size)]
        .filter(Boolean)
        .join(" · ")}
    </span>
    {job.error === incompleteExport && (
      <InlineAlert kind="warning" className="max-w-140">
        {translate("exports.incomplete")}
      </InlineAlert>
    )}
  </div>
)

/**
 * Keeps the dialog short when many notes are affected: of 11 notes, 8 are listed by title and the
 * last line counts the other 3.
 */
const mostNotesListed = 8

/** Asks whether to export without the edits and files that could not be sent. */
const UnsentDialog = ({ unsent }: { readonly unsent: UnsentParts }) => {
  const { edits, files, notes } = unsent
  // Zero or negative when all notes fit, as with 5 notes, which give -3. The line for the rest is
  // then left out.
  const more = notes.length - mostNotesListed
  // `open` is fixed, so the dialog goes away only when its parent stops rendering it, once
  // `unsent` is cleared in the store. Any closing that the dialog reports counts as cancelling the
  // export.
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && cancelExport()}
      title={translate("exports.unsentTitle")}
      body={
        <div data-export-unsent="" className="grid grid-cols-1 gap-2 text-muted-foreground">
          {edits && <p>{translate("exports.unsentEdits")}</p>}
          {files > 0 && <p>{translate("exports.unsentFiles", { count: files })}</p>}
          {notes.length > 0 && (
            <ul className="list-disc ps-5 text-foreground">
              {notes.slice(0, mostNotesListed).map(id => (
                <li key={id} className="[overflow-wrap:anywhere]">
                  {markdownLookups.objectTitle(id)}
                </li>
              ))}
              {more > 0 && <li>{translate("exports.unsentMore", { count: more })}</li>}
            </ul>
          )}
        </div>
      }
    >
      <AlertDialogCancel>{translate("exports.cancel")}</AlertDialogCancel>
      <AlertDialogAction onClick={() => void exportWithoutUnsent().catch(toastFailure)}>
        {translate("exports.anyway")}
      </AlertDialogAction>
    </AlertDialog>
  )
}

/**
 * Runs on after the click, even if the settings are closed meanwhile, so it reads both stores
 * afresh after the wait instead of using values from the render.
 */
const start = async () => {
  // A failure is shown as a toast and goes no further, so the check below runs in either case.
  await beginExport().catch(toastFailure)
  // Sending may have taken minutes, and the question is only shown in the settings. If these are
  // closed by now, a message leads there.
  if (!exportStartStore.getState().unsent || settingsDialogStore.getState().open) return
  // Opens the settings at the `data` section. The question itself is still held in
  // `exportStartStore`, so the dialog appears as soon as this component renders again.
  const action = { label: translate("exports.decide"), run: () => openSettingsDialog("data") }
  // Stays until the user acts on it or closes it, because the export is waiting for an answer.
  showToast(translate("exports.unsentTitle"), { duration: Infinity, closeButton: true, action })
}

/**
 * `sent` is a fraction, which the bar needs as whole percent: 0.374 becomes 37.
 */
const Sending = ({ sent }: { readonly sent: number }) => (
  <div role="status" data-export-sending="" className="grid w-full max-w-140 gap-3">
    <p className="text-muted-foreground">{translate("exports.sending")}</p>
    <ProgressBar percent={Math.round(sent * 100)} label={translate("exports.title")} />
    <Button className="justify-self-start" onClick={cancelExport}>
      {translate("exports.cancel")}
    </Button>
  </div>
)

/** Exports the whole library as a file. */
export const ExportSetting = () => {
  const jobs = useStateStore(exportJobsStore, state => state.jobs)
  // `sent` is null when nothing is being sent. 0 means that sending has just begun, so the checks
  // below compare with null instead of testing for truth.
  const { sent, unsent } = useStateStore(exportStartStore, state => state)
  // Read once per render, so that the availability and the download are judged at the same moment.
  const now = Date.now()
  const { canExport, running, nextAt } = libraryExportAvailability(jobs, now)
  // Takes the first downloadable job, so the order of `jobs` in the store decides which one is
  // offered if there are several.
  const ready = jobs.find(job => isExportDownloadable(job, now))
  // The blocks below are independent of each other: a finished export can stay on offer while the
  // time of the next one is shown. The start button does give way to the progress, which prevents
  // a second start during sending.
  return (
    <Setting name="export" title={translate("exports.title")} hint={translate("exports.hint")}>
      <div className="grid justify-items-start gap-3">
        {ready && <ReadyExport job={ready} />}
        {canExport && sent === null && (
          <Button data-export-start="" onClick={() => void start()}>
            {translate("exports.start")}
          </Button>
        )}
        {sent !== null && <Sending sent={sent} />}
        {unsent && <UnsentDialog unsent={unsent} />}
        {running && (
          <p role="status" className="flex items-center gap-2 text-muted-foreground">
            <LoaderCircle aria-hidden className="animate-spin" />
            {translate("exports.making")}
          </p>
        )}
        {nextAt !== undefined && (
          <p className="text-compact text-muted-foreground">
            {translate("exports.nextAt", { v0: timeStampLabel(nextAt) })}
          </p>
        )}
      </div>
    </Setting>
  )
}
