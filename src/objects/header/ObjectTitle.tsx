import { type ReactNode, useEffect, useRef, useState } from "react"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { usePref } from "#data/prefs/preference.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { expectCaret } from "#editor/surface/comingCaret.ts"
import { existingNote } from "#editor/surface/typedText.ts"
import { weekdayLabel } from "#model/dates/dayLabels.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { firstLineOf } from "#model/ops/blockContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing as setEditedBlock } from "#model/store/outlineStore.ts"
import { isTaskClosed } from "#model/tasks/taskModel.ts"
import { isTag } from "#model/titles/objectNames.ts"
import type { TitleConflict } from "#model/titles/titleConflicts.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { TitlePathLinks } from "#shared/objectDisplay/TitlePaths.tsx"
import { refusalReason } from "../fields/refusalReason.ts"
import { NameConflicts } from "../links/NameConflicts.tsx"

/** Stands behind a day that is a title. */
export const TitleWeekday = ({ date }: { readonly date: string }) => (
  <>
    {/* A margin would stay where the line breaks. */}
    <span className="[word-spacing:0.125em]"> </span>
    <span className="text-lg font-medium tracking-normal text-muted-foreground">
      {weekdayLabel(date, "short", useLanguage())}
    </span>
  </>
)

/** Null in a note without lines, and undefined until the note's text is there. */
const firstLineIn = (pane: string, objectId: string): string | null | undefined => {
  const shown = resolvePane(outlineStore.getState(), pane)
  if (shown?.objectId !== objectId) return undefined
  return firstLineOf(shown.tree, shown.scope) ?? null
}

/** Whoever goes on typing behind a title writes text, not the single keys of the page. */
const writeFirstLine = (pane: string, objectId: string, title: HTMLElement): void => {
  const edit = (id: string) => setEditedBlock({ id, caret: "start", pane })
  const first = firstLineIn(pane, objectId)
  if (first) edit(first)
  if (first !== undefined) return
  expectCaret(title, existingNote(objectId), { to: { pane, line: "first", caret: "start" } })
}

interface ObjectTitleProps {
  readonly pane: string
  readonly object: ObjectRecord
  /** The day of a daily note. */
  readonly day: string | undefined
  readonly leading: ReactNode
}

/**
 * A title that is a path or a day reads as one, with links to what lies above it, until it is edited.
 */
export const ObjectTitle = ({ pane, object, day, leading }: ObjectTitleProps) => {
  const { title } = object
  const isReading = usePref(readingModePref)
  const [isEditing, setEditing] = useState(false)
  const [refusal, setRefusal] = useState<ReactNode>(null)
  /** What was typed last was not taken, and stays to be mended. */
  const isRefused = useRef(false)
  /** What is being handed over has the name of something else; that is known at once. */
  const isTaken = useRef(false)
  const isThere = useRef(true)
  useEffect(() => {
    isThere.current = true
    return () => {
      isThere.current = false
    }
  }, [])

  const rename = async (typed: string): Promise<boolean> => {
    let found: readonly TitleConflict[] = []
    const isRenamed = await updateObjectFields(object.id, { title: typed }, next => {
      found = next
      isTaken.current = true
    })
    isRefused.current = !isRenamed
    if (isRenamed) return true
    const [first] = found
    if (isThere.current) {
      // Others are in the way of what lies below the title.
      const isOwn = found.every(({ name }) => titleKey(name) === titleKey(typed))
      const source = isOwn ? { sourceId: object.id } : {}
      setRefusal(first ? <NameConflicts conflicts={found} {...source} /> : refusalReason())
    } else if (outlineStore.getState().objects.has(object.id)) {
      // Whoever has left the page still learns that the note kept its old title.
      showErrorToast(
        first ? translate(`nameConflicts.${first.kind}`, { ...first }) : refusalReason(),
      )
    }
    return false
  }
  const endEditing = () => {
    setEditing(isRefused.current)
    isRefused.current = false
  }

  const startEditing = () => {
    // Whoever left the window meanwhile may still take back what was refused then.
    isRefused.current = false
    isTaken.current = false
    if (!isReading) setEditing(true)
  }

  /** Behind a title that was refused, the next words would go into the text and the question out of sight. */
  const goOn = (field: HTMLElement) => {
    if (isTaken.current) field.focus()
    else if (!isReading) writeFirstLine(pane, object.id, field)
  }

  const { parent, leaf } = splitTitleParent(title)
  const isPlain = !parent && !day
  const isClosed = object.objectClassId === classIds.task && isTaskClosed(object)
  const look = isClosed
    ? "text-muted-foreground line-through decoration-muted-foreground/55 decoration-2"
    : undefined
  if (!isPlain && !isEditing) {
    return (
      <div className="flex gap-2.5">
        {leading}
        <h1
          aria-label={title}
          lang={textLanguageHint(title)}
          className={classNames("page-title min-w-0 flex-1 text-wrap", look)}
          {...(parent
            ? { "data-path-title": "" }
            : { "data-note-title": "", "data-day-title": "" })}
        >
          {parent && <TitlePathLinks title={title} tree={isTag(object) ? "tags" : "notes"} />}
          <button
            type="button"
            aria-label={`${translate("objectHeader.objectTitle")} ${parent ? leaf : title}`}
            // A line through the heading doesn't go through a button.
            className={classNames("cursor-text text-start outline-none", look)}
            onClick={startEditing}
            onFocus={startEditing}
          >
            {parent ? leaf : title}
          </button>
          {!parent && day && <TitleWeekday date={day} />}
        </h1>
      </div>
    )
  }
  return (
    <div className="flex gap-2.5">
      {leading}
      <h1
        aria-label={title}
        data-note-title=""
        lang={textLanguageHint(title)}
        className="page-title min-w-0 flex-1 text-wrap"
      >
        <InlineTextField
          wrap
          emoji
          keepRejectedDraft
          readOnly={isReading}
          autoFocus={!isPlain}
          label={translate("objectHeader.objectTitle")}
          placeholder={translate("objectHeader.objectTitle")}
          value={title}
          // Another device may make a path of the title meanwhile.
          onFocus={startEditing}
          onCommit={rename}
          onEnter={goOn}
          onDone={endEditing}
          errorFor={() => refusal}
          inputClassName={look}
        />
      </h1>
    </div>
  )
}
