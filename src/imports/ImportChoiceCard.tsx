/*
 * Shows what was found in a folder or file that the user has chosen, before anything is uploaded.
 * The card holds no state: the parent passes the choice, the progress of packing and the callbacks
 * for the two buttons. A summary line comes first, then a folding list for each group of files
 * that stay out, with empty groups hidden. The list and the progress bar are shared with the card
 * for import jobs.
 */
import { maxDrawingBytes, maxNoteBytes, maxNoteLines } from "#exchange/importSources.ts"
import { inBrackets } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatStorageSize, maxImageBytes } from "#model/links/mediaFiles.ts"
import { Button } from "#shared/controls/Button.tsx"
import { formatFileSize } from "#shared/lib/downloads.ts"
import { ImportDetailsList, ImportProgressBar } from "./ImportJobCard.tsx"
import type { ImportFile, ImportFolder, SkippedFile, SkippedFiles } from "./importPackage.ts"

/**
 * Limits the entries drawn for each group, as a large folder can contain thousands of files that
 * stay out.
 */
const mostListed = 200

/** The texts about files that stay out, with the limit that they exceed. */
const skippedKinds = {
  notes: { text: "imports.folderSkipped", limit: formatStorageSize(maxNoteBytes) },
  longNotes: { text: "imports.problem.note_too_long", limit: maxNoteLines },
  drawings: { text: "imports.folderSkippedDrawings", limit: formatStorageSize(maxDrawingBytes) },
  images: { text: "imports.folderSkippedImages", limit: formatStorageSize(maxImageBytes) },
  others: { text: "imports.folderSkippedOthers", limit: "" },
} as const satisfies Record<keyof SkippedFiles, object>

interface SkippedProps {
  readonly kind: keyof SkippedFiles
  readonly files: readonly SkippedFile[]
}

/**
 * One group of files that stay out, with the limit for that group in its heading. The count in the
 * heading covers all files of the group, even those that aren't listed.
 */
const Skipped = ({ kind, files }: SkippedProps) => {
  if (files.length === 0) return null
  const { text, limit } = skippedKinds[kind]
  // Zero or negative if all files fit. With 250 files it is 50, so 200 are listed and a last row
  // tells of the other 50.
  const more = files.length - mostListed
  const items = files
    .slice(0, mostListed)
    .map(({ path, size }) => path + inBrackets(formatFileSize(size)))
  return (
    <div data-import-skipped={kind}>
      <ImportDetailsList
        summary={translate(text, { count: files.length, v0: limit })}
        items={
          more > 0
            ? [
                ...items,
                <span key="more" data-import-skipped-more="">
                  {translate("imports.folderSkippedMore", { count: more })}
                </span>,
              ]
            : items
        }
      />
    </div>
  )
}

/**
 * The "file" property tells the two kinds of choice apart. A single file is described by name and
 * size, a folder also by the number of its notes and images.
 */
const summaryOf = (chosen: ImportFolder | ImportFile): string => {
  if ("file" in chosen) return chosen.file.name + inBrackets(formatFileSize(chosen.file.size))
  const { name, notes, images, bytes } = chosen
  const found = { v0: name, v1: notes.length, v2: images.length, v3: formatFileSize(bytes) }
  return translate("imports.folderFound", found)
}

interface ImportChoiceCardProps {
  readonly chosen: ImportFolder | ImportFile
  /**
   * Null while nothing is being packed, which hides the bar. A total of 0 is shown as no progress,
   * since dividing by it would give no number.
   */
  readonly packing: { readonly done: number; readonly total: number } | null
  /**
   * Disables both buttons, so neither a second upload nor a cancellation can be started meanwhile.
   */
  readonly busy: boolean
  readonly upload: () => void
  readonly cancel: () => void
}

/** Shows the content of a chosen folder or file before it is uploaded, and what stays out. */
export const ImportChoiceCard = ({
  chosen,
  packing,
  busy,
  upload,
  cancel,
}: ImportChoiceCardProps) => {
  // Both kinds of choice have these groups. A new group needs a text in skippedKinds, which the
  // type check demands, and also its own element below, which nothing demands.
  const { skipped } = chosen
  return (
    <div
      data-import-folder=""
      className="grid max-w-140 gap-3 rounded-lg p-3.5 shadow-[inset_0_0_0_1px_var(--border)]"
    >
      <p className="[overflow-wrap:anywhere]">{summaryOf(chosen)}</p>
      <Skipped kind="notes" files={skipped.notes} />
      <Skipped kind="longNotes" files={skipped.longNotes} />
      <Skipped kind="drawings" files={skipped.drawings} />
      <Skipped kind="images" files={skipped.images} />
      <Skipped kind="others" files={skipped.others} />
      {packing && (
        <ImportProgressBar
          value={packing.total === 0 ? 0 : packing.done / packing.total}
          label={translate("imports.packing", { v0: packing.done, v1: packing.total })}
        />
      )}
      <div className="flex gap-2">
        <Button
          size="sm"
          look="primary"
          data-import-folder-upload=""
          disabled={busy}
          onClick={upload}
        >
          {translate("imports.uploadFolder")}
        </Button>
        <Button size="sm" disabled={busy} onClick={cancel}>
          {translate("imports.cancel")}
        </Button>
      </div>
    </div>
  )
}
