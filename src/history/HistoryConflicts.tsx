/*
 * Lists the versions set aside for one object and lets the user keep or drop each of them. A
 * version is shown either as title and properties or as a block beside its present state. Both
 * buttons go through the same routine, which locks the list, waits for the change, and then has
 * the parent load the conflicts again. Keeping a version also records a version step.
 */
import { useState } from "react"
import { propertyMarkdown } from "#exports/noteMarkdown.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import { classProperties } from "#model/objects/classRegistry.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { PastBlockLine } from "./HistorySnapshotPreview.tsx"
import { dropConflictVersion, keepConflictVersion } from "./historyRequests.ts"
import { formatHistoryTime, type HistoryConflict } from "./historySnapshot.ts"
import { addVersionStep } from "./versionSteps.ts"

/**
 * Picks the members of the conflict union with the given target, so each component below gets only
 * the fields of its own kind.
 */
type VersionOf<Target> = Extract<HistoryConflict, { readonly target: Target }>

interface ObjectVersionProps {
  readonly objectId: string
  readonly version: VersionOf<"object">
}

const ObjectVersion = ({ objectId, version }: ObjectVersionProps) => {
  const objects = useOutlineStore(state => state.objects)
  const object = objects.get(objectId)
  // Falls back to the id when the object is not in the store.
  const titleOf = (id: string) => objects.get(id)?.title ?? id
  const writing = { language: currentLanguage(), titleOf }
  // The properties come from the class the object has now. Values the version holds for other
  // properties are not shown.
  const values = classProperties(object?.objectClassId ?? "").flatMap(property => {
    const value = version.properties[property.id]
    // When there is no Markdown for a list, its items are joined by title. A property that still
    // has no text is left out.
    const text =
      propertyMarkdown(version.properties, property, writing) ||
      (Array.isArray(value) ? joinItems(value.map(item => titleOf(String(item)))) : "")
    return text
      ? [translate("export.property", { name: propertyLabel(property), value: text })]
      : []
  })
  // The title is shown if it differs from the present one, and also when no property has text, so
  // that the entry is not blank.
  const isRenamed = version.title !== object?.title
  return (
    <>
      {(isRenamed || !values.length) && (
        <p>{translate("history.conflictTitle", { v0: version.title })}</p>
      )}
      {values.map(text => (
        <p key={text}>{text}</p>
      ))}
    </>
  )
}

/**
 * Shows the block that was set aside and, below it, the block as it is now. Without a current
 * block, a note says that it is gone.
 */
const BlockVersion = ({ content, kind, current }: VersionOf<"block">) => (
  <>
    <PastBlockLine content={content} kind={kind} />
    {current ? (
      <div className="mt-1 text-muted-foreground">
        <p className="text-xs">{translate("history.conflictNow")}</p>
        <PastBlockLine {...current} />
      </div>
    ) : (
      <p className="mt-1 text-xs text-muted-foreground">{translate("history.conflictGone")}</p>
    )}
  </>
)

interface HistoryConflictsProps {
  readonly objectId: string
  readonly conflicts: readonly HistoryConflict[]
  /**
   * Awaited after a change, so the buttons stay locked until it is done.
   */
  readonly reload: () => Promise<unknown>
  readonly onWrite: () => void
}

/** Versions that were set aside because two devices had changed the same text. */
export const HistoryConflicts = ({
  objectId,
  conflicts,
  reload,
  onWrite,
}: HistoryConflictsProps) => {
  // One flag for the whole list: while one conflict is being settled, the buttons of the others
  // are disabled too.
  const [isBusy, setBusy] = useState(false)
  // Takes work that has already begun, as the caller passes a promise. If that work fails, the
  // reload is skipped and the error is shown in a toast. The buttons are freed in either case.
  const settle = async (work: Promise<unknown>) => {
    setBusy(true)
    try {
      await work
      await reload()
    } catch (error) {
      toastFailure(error)
    } finally {
      setBusy(false)
    }
  }
  const use = async (conflict: HistoryConflict) => {
    // Runs within the click, before the request is sent, so the parent hears of the write before
    // it happens.
    onWrite()
    // If this fails, no version step is added, and settle reports the error.
    const change = await keepConflictVersion(objectId, conflict)
    const time = formatHistoryTime(conflict.at)
    // The step gets the change that the request returned, under a label with the time of the
    // conflict.
    addVersionStep(objectId, translate("history.restored", { v0: time }), change)
  }
  return (
    <details data-history-conflicts="" open className="mb-4 rounded-lg bg-warning/9 px-3.5 py-2.5">
      <summary className="cursor-pointer font-medium">
        {translate("history.conflicts", { count: conflicts.length })}
      </summary>
      <p className="mt-0.5 text-compact text-accent-foreground/85">
        {translate("history.conflictsHint")}
      </p>
      <ul className="mt-2 grid max-h-48 gap-2.5 overflow-y-auto">
        {conflicts.map(conflict => (
          <li key={conflict.id} className="rounded-md bg-popover px-3 py-2">
            <div className="mb-1 flex flex-wrap items-center gap-1.5">
              <time
                dateTime={conflict.at}
                className="me-auto text-xs text-muted-foreground tabular-nums"
              >
                {formatHistoryTime(conflict.at)}
              </time>
              <Button
                size="sm"
                data-conflict-use=""
                disabled={isBusy}
                onClick={() => void settle(use(conflict))}
              >
                {translate("history.useThis")}
              </Button>
              <Button
                size="sm"
                look="quiet"
                data-conflict-drop=""
                disabled={isBusy}
                onClick={() => void settle(dropConflictVersion(objectId, conflict))}
              >
                {translate("history.dropThis")}
              </Button>
            </div>
            {conflict.target === "object" ? (
              <ObjectVersion objectId={objectId} version={conflict} />
            ) : (
              <BlockVersion {...conflict} />
            )}
          </li>
        ))}
      </ul>
    </details>
  )
}
