/** Makes a new database with a name and a type of notes, or chooses an existing one. */
import { Plus } from "lucide-react"
import { type KeyboardEvent, useRef, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { mediaInsertStore } from "#data/assets/importFiles.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { className, noteClasses } from "#model/objects/classRegistry.ts"
import { liveOfClass } from "#model/objects/objectGroups.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { insertFromDialog } from "#outline/media/dialogs/insertFromDialog.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { firstOf } from "#shared/lib/firstOf.ts"
import { arrowDirection, isComposingKey, wrapIndex } from "#shared/lib/keyLayers.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { collatorOf } from "../views/sortObjects.ts"
import { createDatabase } from "./createDatabase.ts"

/** A class, with words that names of its databases are likely to contain. */
type ClassKeywords = readonly [classId: string, pattern: RegExp]

/**
 * The class that a new database most likely shows: the one with its name, or one
 * whose words are in the name.
 */
export const classForDatabaseName = (
  name: string,
  candidates: readonly { readonly id: string; readonly name: string }[],
  keywords: readonly ClassKeywords[],
): string | null => {
  // Names are compared by their keys, so " recipes " equals "Recipes". A blank name has an empty
  // key and suggests nothing.
  const key = titleKey(name)
  if (key === "") return null
  // A class of the same name wins over any keyword.
  const namesake = candidates.find(candidate => titleKey(candidate.name) === key)
  if (namesake) return namesake.id
  const isCandidate = (classId: string) => candidates.some(({ id }) => id === classId)
  // The first matching entry wins, so the order of the keywords matters. "Movies of 2024" is no
  // class name but matches the movie pattern. The patterns must stay without the `g` flag, with
  // which `test` would remember a position between calls.
  return keywords.find(([id, pattern]) => isCandidate(id) && pattern.test(name))?.[0] ?? null
}

interface CreateDatabaseDialogProps {
  /** Doesn't offer the existing databases. */
  readonly onlyCreate?: boolean
  readonly onClose: () => void
  /**
   * Gets the id of a new or an existing database, right before `onClose` is called.
   */
  readonly onChoose: (databaseId: string) => void
}

/**
 * Stands in `picked` where a class id would, so no class may have this id.
 */
const newClass = "new"
/**
 * The most databases that are listed, whether ranked by the typed name or sorted by title.
 */
const listedCount = 100
/**
 * In pixels, and used to reserve the height of the list: 3 databases take 102. It has to agree
 * with the real height of a row, or the list gets a gap or scrolls too early.
 */
const rowHeight = 34

/**
 * The Chinese words stand without `\b`, which knows only Latin letters, digits and the underscore
 * as parts of words. Around "books" it keeps "notebooks" from matching.
 */
const databaseClassKeywords: readonly ClassKeywords[] = [
  [classIds.movie, /电影|影单|片单|观影|movies?\b|films?\b/i],
  [
    classIds.book,
    /书单|书籍|书架|藏书|读书清单|阅读清单|读过的书|好书|\bbooks?\b|reading list|bookshelf/i,
  ],
  [classIds.person, /人物|人脉|联系人|\bpeople\b|\bpersons?\b|\bcontacts\b/i],
]

/**
 * The typed name does three things at once: it names the new database, suggests its class, and
 * ranks the existing databases below. Both ways out, making a database and choosing one, end in
 * `choose`.
 */
export const CreateDatabaseDialog = ({
  onlyCreate = false,
  onClose,
  onChoose,
}: CreateDatabaseDialogProps) => {
  const objects = useOutlineStore(state => state.objects)
  const [name, setName] = useState("")
  // Null while the class follows the name. Once a button is pressed, the choice stays, however the
  // name changes.
  const [picked, setPicked] = useState<string | null>(null)
  // While it is true, the name can't be edited, the dialog can't be dismissed and a second start
  // is ignored.
  const [isCreating, setCreating] = useState(false)
  // The row reached with the arrow keys. With -1 there is none, and Enter makes a new database.
  const [highlighted, setHighlighted] = useState(-1)
  const field = useRef<HTMLInputElement>(null)
  // `forgetText` is called when a database is chosen, but not when the dialog is merely closed.
  const forgetText = useKeptText(field, "database")
  const title = name.trim()
  const kinds = noteClasses()
  const candidates = kinds.map(id => ({ id, name: className(id) }))
  const kind = picked ?? classForDatabaseName(title, candidates, databaseClassKeywords)

  const databases = onlyCreate ? [] : [...liveOfClass(objects, classIds.database).values()]
  // With a name typed, the best matches come first. Without one, the databases are sorted by title
  // in the current language.
  const existing = title.trim()
    ? rankObjectsByTitle(databases, title, listedCount).map(({ object }) => object)
    : firstOf(databases, listedCount, (a, b) =>
        collatorOf(currentLanguage()).compare(a.title, b.title),
      )

  // The kept text is dropped first, so that the next dialog doesn't begin with a name that was
  // already used.
  const choose = (id: string) => {
    forgetText()
    onChoose(id)
    onClose()
  }
  const create = async () => {
    // Enter gets here without passing the button, so its `disabled` state doesn't protect this
    // function and the checks are repeated.
    if (!title || isCreating) return
    // Happens with Enter when the name suggests no class and none was picked. The message says
    // what is lacking.
    if (!kind) {
      showToast(translate("database.pickKind"))
      return
    }
    setCreating(true)
    try {
      // With an existing class, the draft limits the database to it. For a new class no draft is
      // passed, and `createDatabase` gets just the title.
      const draft = kind === newClass ? undefined : { classIds: [kind] }
      const database = await createDatabase(title, draft)
      // `isCreating` stays true on this path, since `choose` closes the dialog.
      if (database) return choose(database.id)
      showErrorToast(translate("database.occupied"))
    } catch (error) {
      toastFailure(error)
    }
    // Reached only when nothing was made. The name is still there and can be changed for another
    // try.
    setCreating(false)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a word, arrows and Enter belong to it.
    if (isComposingKey(event.nativeEvent)) return
    const direction = arrowDirection(event.key)
    if (direction) {
      // Keeps the arrow key from moving the cursor within the name.
      event.preventDefault()
      // The highlight wraps around at the ends of the list. `none` allows a stop without any row,
      // from which Enter creates again.
      setHighlighted(wrapIndex(highlighted, direction, existing.length, { none: true }))
    }
    if (event.key !== "Enter") return
    event.preventDefault()
    // With -1, or an index past the end, there is no row, and Enter falls through to `create`.
    const row = existing[highlighted]
    if (row) choose(row.id)
    else void create()
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && !isCreating && onClose()}>
      <DialogContent
        title={translate("database.create")}
        actions={
          <Button
            look="primary"
            disabled={!title || !kind || isCreating}
            onClick={() => void create()}
          >
            {translate("database.create")}
          </Button>
        }
      >
        <div className="grid grid-cols-1 gap-4">
          <input
            ref={field}
            autoFocus
            data-keeps-focus=""
            type="text"
            aria-label={translate("database.newName")}
            placeholder={translate("database.newName")}
            value={name}
            readOnly={isCreating}
            onChange={event => {
              setName(event.target.value)
              // Each letter can reorder the list, and the old index would then point at another
              // database.
              setHighlighted(-1)
            }}
            onKeyDown={onKeyDown}
            className="field"
          />
          <section className="grid grid-cols-1 gap-2">
            <h3 className="font-medium">{translate("database.kind")}</h3>
            <div className="flex flex-wrap gap-1.5">
              {kinds.map(id => (
                <Button
                  key={id}
                  look="outline"
                  aria-pressed={kind === id}
                  className="gap-1.5"
                  onClick={() => setPicked(id)}
                >
                  <ClassIcon classId={id} className={`size-3.5 ${classIconColor(id)}`} />
                  {classLabel(id)}
                </Button>
              ))}
              {/* The next button gets a line of its own, so that a longer name moves nothing. */}
              <span className="-mt-1.5 basis-full" />
              <Button
                look="outline"
                aria-pressed={kind === newClass}
                className="max-w-full gap-1.5"
                onClick={() => setPicked(newClass)}
              >
                <Plus aria-hidden className="size-3.5" />
                <span className="truncate">
                  {title
                    ? translate("database.newClass", { name: title })
                    : translate("database.newClassBlank")}
                </span>
              </Button>
            </div>
            <p className="text-xs text-muted-foreground">{translate("database.kindHint")}</p>
          </section>
          {databases.length > 0 && (
            <section className="grid grid-cols-1 gap-1">
              <h3 className="text-xs font-medium text-muted-foreground">
                {translate("database.existing")}
              </h3>
              {/* As high as the whole list, so that the dialog doesn't jump while the name is typed. */}
              <div
                className="grid max-h-51 auto-rows-min overflow-y-auto"
                style={{ height: databases.length * rowHeight }}
              >
                {existing.map((object, index) => (
                  <button
                    key={object.id}
                    type="button"
                    data-existing-database={object.id}
                    onClick={() => choose(object.id)}
                    className={classNames(
                      "menu-row text-start hover:bg-accent",
                      index === highlighted && "bg-accent",
                    )}
                  >
                    <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
                    <span className="truncate">{object.title}</span>
                  </button>
                ))}
                {!existing.length && (
                  <p className="py-2 text-muted-foreground">
                    {translate("mediaDialogs.noObjectsFound")}
                  </p>
                )}
              </div>
            </section>
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}

/** Asks which database the slash command should insert into a note. */
export const DatabaseTargetHost = () => {
  // The dialog is shown as long as the store holds a target, so opening it is a matter of setting
  // `databaseTarget`.
  const target = useStateStore(mediaInsertStore, state => state.databaseTarget)
  if (!target) return null
  // Clearing the target is what takes the dialog away.
  const close = () => mediaInsertStore.setState({ databaseTarget: null })
  // Uses the target of this render, so it isn't lost when `close` clears the store. `close` can
  // run twice, here and through `onClose`, which does no harm because it only sets null.
  const insert = (id: string) => {
    const content = [{ type: "wikiLink", attrs: { id } }] as const
    insertFromDialog(target, { kind: "embed", content }, close)
  }
  return <CreateDatabaseDialog onChoose={insert} onClose={close} />
}
