/** The setting that imports notes from other applications. */
import { FolderOpen, Upload } from "lucide-react"
import { type ChangeEvent, useEffect, useRef, useState } from "react"
import {
  canReadSource,
  type ImportSourceId,
  importSourceIds,
  importSources,
  isActiveImport,
  isFolderSource,
} from "#exchange/importSources.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Setting } from "#shared/controls/SettingsHeadings.tsx"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { useTicking } from "#shared/lib/useTicking.ts"
import { ImportChoiceCard } from "./ImportChoiceCard.tsx"
import { ImportJobCard, LookingThrough } from "./ImportJobCard.tsx"
import { currentImportJob, importJobsStore } from "./importJobs.ts"
import {
  checkImportFile,
  type ImportFile,
  type ImportFolder,
  packImportFolder,
  packUnpackedLibrary,
  scanImportFolder,
} from "./importPackage.ts"
import { resumeImportUpload, startImportUpload } from "./importUpload.ts"
import { withoutLongNotes } from "./longNotes.ts"

interface SourceListProps {
  readonly isDisabled: boolean
  readonly pick: (source: ImportSourceId) => void
}

/**
 * The reason why the source can't be imported on this device. Shown before the user looks for the
 * file.
 */
const obstacleOf = (source: ImportSourceId): MessageKey | null => {
  // An unreadable format is reported first, even for a source that also needs a folder. The
  // pointer matters only to folder sources.
  if (!canReadSource(source)) return "imports.reason.format_unknown"
  return isFolderSource(source) && hasCoarsePointerOnly() ? "imports.desktopOnly" : null
}

const SourceList = ({ isDisabled, pick }: SourceListProps) => (
  <ul className="max-w-140 rounded-lg bg-meta py-1 shadow-selected">
    {importSourceIds.map(source => {
      const { label, hint } = importSources[source]
      const isFolder = isFolderSource(source)
      // An obstacle takes the place of the hint and also disables the button, so the reason stays
      // readable next to it.
      const obstacle = obstacleOf(source)
      const Icon = isFolder ? FolderOpen : Upload
      return (
        <li key={source} className="flex items-center gap-3 px-3.5 py-2">
          <div className="min-w-0 flex-1">
            <p>{translate(label)}</p>
            <p className="text-compact text-muted-foreground">{translate(obstacle ?? hint)}</p>
          </div>
          <Button
            size="sm"
            data-import-source={source}
            disabled={isDisabled || obstacle !== null}
            aria-label={labelled(
              translate(label),
              translate(isFolder ? "imports.chooseFolder" : "imports.choose"),
            )}
            onClick={() => pick(source)}
          >
            <Icon aria-hidden className="size-3.5" />
            {translate(isFolder ? "imports.chooseFolder" : "imports.choose")}
          </Button>
        </li>
      )
    })}
  </ul>
)

/**
 * Kept from the click on a source until the files arrive, since the change event of an input
 * doesn't tell which source was meant.
 */
interface Pick {
  readonly source: ImportSourceId
  /** Continues an upload that was interrupted. */
  readonly resume: boolean
}

/** The chosen files. Resets the input, so that the same files can be chosen again. */
const takeFiles = ({ target }: ChangeEvent<HTMLInputElement>): File[] => {
  // Copied into an array before the input is reset, because the reset empties its selection. A
  // missing list counts as no files.
  const files = [...(target.files ?? [])]
  target.value = ""
  return files
}

/**
 * A pick goes through one of two hidden inputs to takeFile or takeFolder. From there it is
 * uploaded at once or waits in chosen, until the card calls upload or cancel. The jobs come from
 * importJobsStore and are only read here.
 */
const ImportPanel = () => {
  // Redraws now and then, since an old job disappears after some time.
  useTicking(60_000)
  const { jobs, upload: running } = useStateStore(importJobsStore, state => state)
  const [busy, setBusy] = useState(false)
  /** Waits until the user has seen what stays out. */
  const [chosen, setChosen] = useState<ImportFolder | ImportFile | null>(null)
  const [isLooking, setIsLooking] = useState(false)
  const [packing, setPacking] = useState<{ done: number; total: number } | null>(null)
  // A ref, since nothing drawn depends on it and the change handlers must see the latest pick. It
  // isn't cleared after use: the scrolling effect below takes it as the sign that the user has
  // picked something.
  const pending = useRef<Pick | null>(null)
  const fileInput = useRef<HTMLInputElement>(null)
  const folderInput = useRef<HTMLInputElement>(null)
  // Depends on the present time as well as on the jobs, so a finished job leaves the panel only at
  // a redraw.
  const job = currentImportJob(jobs, Date.now())

  // Wraps the actions of the panel: the controls are busy while one runs, and a failure ends in a
  // toast. As errors are caught here, callers can drop the promise with void.
  const run = async (action: () => Promise<void>) => {
    setBusy(true)
    try {
      await action()
    } catch (error) {
      toastFailure(error)
    } finally {
      setBusy(false)
    }
  }

  const pick = (source: ImportSourceId, resume = false) => {
    pending.current = { source, resume }
    // Both inputs are rendered unconditionally, so the refs are set by the time a button can be
    // clicked.
    const input = isFolderSource(source) ? folderInput.current! : fileInput.current!
    // The inputs are shared by several sources, so they are set up before each click. An empty
    // accept removes the filter that an earlier source may have left behind.
    if (isFolderSource(source)) input.setAttribute("webkitdirectory", "")
    else input.accept = importSources[source].accept ?? ""
    // Has to stay in the same synchronous call as the user's click: browsers may refuse to open a
    // file dialog after an await.
    input.click()
  }

  const takeFile = (event: ChangeEvent<HTMLInputElement>) => {
    const [file] = takeFiles(event)
    const picked = pending.current
    if (!file || !picked) return
    void run(async () => {
      const { source, resume } = picked
      // A continued upload takes the file as it is, without the check and without asking again
      // what to leave out.
      if (resume) return resumeImportUpload(file)
      // A result here has to be shown to the user first and waits in chosen. Without one, the
      // picked file is uploaded directly.
      const part = isFolderSource(source) ? null : await checkImportFile(source, file)
      if (part) setChosen(part)
      else await startImportUpload(source, file)
    })
  }

  const takeFolder = (event: ChangeEvent<HTMLInputElement>) => {
    const files = takeFiles(event)
    const source = pending.current?.source
    if (files.length === 0 || !source || !isFolderSource(source)) return
    void run(async () => {
      setIsLooking(true)
      // Declared outside the try block, so that the skeleton is gone before the upload of a packed
      // library starts.
      let library: File | null
      try {
        // If the folder yields a library, that is uploaded as "plenk-os", whatever source was
        // picked, and chosen stays empty. Otherwise the folder is scanned for the picked source
        // and waits for the user.
        library = await packUnpackedLibrary(files)
        if (!library) setChosen(await withoutLongNotes(scanImportFolder(source, files)))
      } finally {
        setIsLooking(false)
      }
      if (library) await startImportUpload("plenk-os", library)
    })
  }

  // A waiting file is sent as it is, while a folder is first packed into one file, with the
  // progress shown on the card.
  const upload = (waiting: ImportFolder | ImportFile) =>
    run(async () => {
      let file: File
      try {
        file =
          "file" in waiting
            ? waiting.file
            : await packImportFolder(waiting, (done, total) => setPacking({ done, total }))
      } finally {
        setPacking(null)
      }
      // Reached only when the file is ready. If packing fails, the choice stays on the card and
      // can be tried again.
      setChosen(null)
      await startImportUpload(waiting.source, file)
    })

  // The cards for the chosen file are below the list of sources, which fills the dialog.
  const cards = useRef<HTMLDivElement>(null)
  // Runs when a card may have appeared or changed. The check of pending keeps the page from
  // scrolling to an existing job when the panel is merely opened.
  useEffect(() => {
    if (pending.current) cards.current?.scrollIntoView({ block: "nearest" })
  }, [isLooking, chosen, job?.status])

  // An active job, a running action or a waiting choice disables the source buttons, so a second
  // import can't be picked from the list meanwhile.
  const isActive = job !== undefined && isActiveImport(job)
  return (
    <div className="grid gap-3">
      <SourceList isDisabled={isActive || busy || chosen !== null} pick={pick} />
      <input ref={fileInput} type="file" hidden onChange={takeFile} />
      <input ref={folderInput} type="file" multiple hidden onChange={takeFolder} />
      <div ref={cards} className="grid gap-3 empty:hidden">
        {isLooking && (
          // Most folders are read before it appears.
          <div className="skeleton">
            <LookingThrough />
          </div>
        )}
        {chosen && (
          <ImportChoiceCard
            chosen={chosen}
            packing={packing}
            busy={busy}
            upload={() => void upload(chosen)}
            cancel={() => setChosen(null)}
          />
        )}
        {job && (
          <ImportJobCard
            job={job}
            upload={running}
            busy={busy}
            run={action => void run(action)}
            resume={() => pick(job.source, true)}
          />
        )}
      </div>
    </div>
  )
}

export const ImportSetting = () => (
  <Setting name="import" title={translate("imports.title")} hint={translate("imports.hint")}>
    <ImportPanel />
  </Setting>
)
