import { Download, LoaderCircle } from "lucide-react"
import { useState } from "react"
import { timeStampLabel } from "#model/dates/dayLabels.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Setting } from "#shared/controls/SettingsHeadings.tsx"
import { formatFileSize } from "../shared/lib/downloads.ts"
import {
  downloadLibraryExport,
  type ExportJob,
  exportJobsStore,
  isExportDownloadable,
  libraryExportAvailability,
  startLibraryExport,
} from "./exportJobs.ts"

const ReadyExport = ({ job }: { readonly job: ExportJob }) => (
  <div className="flex flex-wrap items-center gap-3">
    <Button
      look="primary"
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
  </div>
)

/** The whole library as a file, to keep or to take elsewhere. */
export const ExportSetting = () => {
  const jobs = useStateStore(exportJobsStore, state => state.jobs)
  const [isAsking, setAsking] = useState(false)
  const now = Date.now()
  const { canExport, running, nextAt } = libraryExportAvailability(jobs, now)
  const ready = jobs.find(job => isExportDownloadable(job, now))
  const start = async () => {
    setAsking(true)
    await startLibraryExport().catch(toastFailure)
    setAsking(false)
  }
  return (
    <Setting name="export" title={translate("exports.title")} hint={translate("exports.hint")}>
      <div className="grid justify-items-start gap-3">
        {ready && <ReadyExport job={ready} />}
        {canExport && (
          <Button data-export-start="" disabled={isAsking} onClick={() => void start()}>
            {translate("exports.start")}
          </Button>
        )}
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
