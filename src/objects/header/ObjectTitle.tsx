import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from "react"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { usePref } from "#data/prefs/preference.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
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

/** The day of the week behind a title that is a date. */
export const TitleWeekday = ({ date }: { readonly date: string }) => (
  <>
    {/* A space and no margin, since a margin would stay when the line breaks here. */}
    <span className="[word-spacing:0.125em]"> </span>
    <span className="text-lg font-medium tracking-normal text-muted-foreground">
      {weekdayLabel(date, "short", useLanguage())}
    </span>
  </>
)

/** The first line of the note; null if it has none, undefined until its text is loaded. */
const firstLineIn = (pane: string, objectId: string): string | null | undefined => {
  const shown = resolvePane(outlineStore.getState(), pane)
  if (shown?.objectId !== objectId) return undefined
  return firstLineOf(shown.tree, shown.scope) ?? null
}

/**
 * Puts the caret into the first line, so that further keys are text and not commands of the page.
 */
const writeFirstLine = (pane: string, objectId: string): void => {
  const edit = (id: string) => setEditedBlock({ id, caret: "start", pane })
  const first = firstLineIn(pane, objectId)
  if (first) edit(first)
  if (first !== undefined) return
  expectCaret(existingNote(objectId), { to: { pane, line: "end" } })
}

interface ObjectTitleProps {
  readonly pane: string
  readonly object: ObjectRecord
  /** The date of a daily note. */
  readonly day: string | undefined
  readonly leading: ReactNode
}

/**
 * The title of a page. A path shows links to the titles above it, and a date its weekday, until the
 * user edits the title.
 */
export const ObjectTitle = ({ pane, object, day, leading }: ObjectTitleProps) => {
  const { title } = object
  const isReading = usePref(readingModePref)
  const [isEditing, setEditing] = useState(false)
  const [refusal, setRefusal] = useState<ReactNode>(null)
  /** Whether the last title was refused. The field then stays open, so that it can be corrected. */
  const isRefused = useRef(false)
  /**
   * Whether the title that is being saved is taken. This is known at once, before `rename`
   * resolves.
   */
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
      // The names that are taken may be those of titles below this one, in which case a merge is no
      // solution.
      const isOwn = found.every(({ name }) => titleKey(name) === titleKey(typed))
      const source = isOwn ? { sourceId: object.id } : {}
      setRefusal(first ? <NameConflicts conflicts={found} {...source} /> : refusalReason())
    } else if (outlineStore.getState().objects.has(object.id)) {
      // The user has left the page, and still has to learn that the old title stays.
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
    // Forgets the last refusal, since the user can still restore the old title.
    isRefused.current = false
    isTaken.current = false
    if (!isReading) setEditing(true)
  }

  /**
   * If the title was refused, the focus stays here: otherwise the next words would go into the
   * text, and the message out of sight.
   */
  const goOn = (field: HTMLElement) => {
    if (isTaken.current) field.focus()
    else if (!isReading) writeFirstLine(pane, object.id)
  }

  const { parent, leaf } = splitTitleParent(title)
  /** The whole line of a path is its title, as with other titles, which are fields as wide as the page. */
  const pressBeside = ({ target, currentTarget }: MouseEvent) => {
    if (parent && target === currentTarget) startEditing()
  }
  const isPlain = !parent && !day
  const isClosed = object.objectClassId === classIds.task && isTaskClosed(object)
  const look = isClosed
    ? "text-muted-foreground line-through decoration-muted-foreground/55 decoration-2"
    : undefined
  if (!isPlain && !isEditing) {
    return (
      <div className="flex gap-2.5">
        {leading}
        {/* biome-ignore lint/a11y: Keys reach the button in it. */}
        <h1
          aria-label={title}
          lang={textLanguageHint(title)}
          className={classNames("page-title min-w-0 flex-1 text-wrap", look)}
          onClick={pressBeside}
          {...(parent
            ? { "data-path-title": "" }
            : { "data-note-title": "", "data-day-title": "" })}
        >
          {parent && <TitlePathLinks title={title} tree={isTag(object) ? "tags" : "notes"} />}
          <button
            type="button"
            aria-label={`${translate("objectHeader.objectTitle")} ${parent ? leaf : title}`}
            // The line through a heading doesn't continue through a button in it.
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
          // Also when the title is already a field: it must stay one even if another device turns
          // the title into a path.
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
