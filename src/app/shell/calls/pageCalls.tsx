/** The menu of a page for native shells, which draw it themselves. */
import { createRoot, type Root } from "react-dom/client"
import type { AppCommandId } from "#core/navigation/keys/commandTable.ts"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { toggleFavoriteObject } from "#data/objects/favorites.ts"
import { loadedObject } from "#data/objects/findObjects.ts"
import {
  effectiveLayout,
  type NoteLayout,
  noteLayoutDefaults,
  ownLayout,
  typeLayout,
} from "#data/objects/noteLayouts.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { trashObject } from "#data/undo/trash.ts"
import { LazyEmojiPicker } from "#editor/emoji/EmojiPopover.tsx"
import { exportObjectMarkdown } from "#exports/exportNote.ts"
import { loadConflicts } from "#history/historyRequests.ts"
import { isPartName } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { readCover, readIcon } from "#model/links/iconsAndCovers.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { writeWhileLive } from "#objects/header/iconAndCoverWrites.ts"
import { setNoteLayout } from "#objects/page/NoteLayoutMenu.tsx"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { commands } from "../../commands/commands.ts"
import { wordCountLabel } from "../../frame/topbar/wordCount.ts"
import { type CallArguments, textArgument } from "./callArguments.ts"

/**
 * Describes a note so that a shell can draw its head and menu without reading the store. The flags
 * that begin with "can" come from canRun, the same test that runOnPage applies before it runs a
 * command.
 */
interface ShellPageInfo {
  readonly title: string
  /** The date of a daily note. */
  readonly date: string | null
  /**
   * True for a note in the trash, in which case canTemplate, canMerge and canTidy are all false.
   */
  readonly deleted: boolean
  readonly canTemplate: boolean
  readonly canMerge: boolean
  readonly canTidy: boolean
  readonly hasParts: boolean
  readonly hasIcon: boolean
  readonly hasCover: boolean
  /**
   * The layout in effect. The two fields below let a menu tell a choice made for this note from
   * the default of its type.
   */
  readonly layout: NoteLayout
  /** Null if the note has no layout of its own. */
  readonly ownLayout: NoteLayout | null
  readonly defaultLayout: NoteLayout
  readonly updatedAt: number
}

/** False for notes in the trash, where no command is possible. */
const canRun = (object: ObjectRecord, id: AppCommandId): boolean =>
  isLive(object) && (commands[id].fits?.(object) ?? true)

/**
 * Builds the description from the object and the layout defaults alone. Favourite and word count
 * depend on other state and are added by pageInfoFor.
 */
const shellPageInfo = (object: ObjectRecord): ShellPageInfo => {
  // Read once, so that layout and defaultLayout rest on the same defaults.
  const defaults = noteLayoutDefaults.get()
  return {
    title: object.title,
    date: dailyNoteDay(object),
    deleted: !isLive(object),
    canTemplate: canRun(object, "changeTemplate"),
    canMerge: canRun(object, "pageMerge"),
    canTidy: canRun(object, "tidyHeadings"),
    hasParts: hasParts(object.objectClassId),
    hasIcon: readIcon(object) !== undefined,
    hasCover: readCover(object) !== undefined,
    layout: effectiveLayout(object, defaults),
    ownLayout: ownLayout(object),
    defaultLayout: typeLayout(defaults, object.objectClassId),
    updatedAt: object.lastUpdated,
  }
}

/**
 * Looks only among loaded objects, so an unknown id gives nothing and each caller has to allow for
 * that.
 */
const objectOf = ({ id }: CallArguments) => loadedObject(textArgument(id))

export const isFavorite = ({ id }: CallArguments): boolean =>
  outlineStore.getState().favorites.includes(textArgument(id))

/**
 * Returns the state found in the store after the change. If the id is unknown, nothing is toggled
 * and the present state is returned.
 */
export const toggleFavorite = async (args: CallArguments): Promise<boolean> => {
  const object = objectOf(args)
  if (object) await toggleFavoriteObject(object.id)
  return isFavorite(args)
}

/**
 * Joins the description of the note with its favourite state and the word count of the main pane.
 * A note that isn't loaded gives null.
 */
export const pageInfoFor = (args: CallArguments) => {
  const object = objectOf(args)
  if (!object) return null
  const wordCount = wordCountLabel(object.id, "main")
  return { ...shellPageInfo(object), favorite: isFavorite(args), wordCount }
}

/** Asks the server for the number of conflicts; 0 if it can't be reached. */
export const countConflicts = async (args: CallArguments): Promise<number> => {
  // A note that isn't loaded counts as 0 without a request.
  const object = objectOf(args)
  const conflicts = object ? await loadConflicts(object.id).catch(() => []) : []
  return conflicts.length
}

/**
 * Null means that the export gave no result; an empty text is passed on as it is.
 */
export const pageMarkdown = async ({ id }: CallArguments): Promise<string | null> =>
  (await exportObjectMarkdown(textArgument(id)))?.text ?? null

/**
 * Accepts the two layouts by name. Null or no value is passed on as null, to leave the note
 * without its own layout, and anything else is ignored.
 */
export const setPageLayout = async ({ id, layout }: CallArguments): Promise<void> => {
  if (layout === "outline" || layout === "document") await setNoteLayout(textArgument(id), layout)
  else if (layout === undefined || layout === null) await setNoteLayout(textArgument(id), null)
}

/**
 * Binds a command to a call, so that one function serves many menu entries. The note comes from
 * the arguments of each call.
 */
export const runOnPage =
  (id: AppCommandId) =>
  async (args: CallArguments): Promise<void> => {
    const note = objectOf(args)
    // The test is repeated here because the menu may have been drawn before the note changed or
    // went to the trash. The command runs as if called from the main pane.
    if (note && canRun(note, id)) await commands[id].run({ side: "main", pane: "main", note })
  }

/**
 * Does nothing for a name that isn't a part.
 */
export const writeInPart = async ({ id, part }: CallArguments): Promise<void> => {
  if (isPartName(part)) await openPartAndEdit("main", textArgument(id), part)
}

export const trashPage = async ({ id }: CallArguments): Promise<void> => {
  await trashObject(textArgument(id))
  // The call ends only after the pending saves have been flushed, the deletion among them.
  await flushSaves()
}

/**
 * Null until the picker is first opened, then kept for every later opening.
 */
let root: Root | null = null

/**
 * Makes a React tree of its own beside that of the page. Context doesn't pass from one root to
 * another, which is why pickIcon brings its own TooltipProvider.
 */
const addRoot = (): Root => {
  const element = document.createElement("div")
  document.body.append(element)
  return createRoot(element)
}

/**
 * Opens the icon picker. The page has no button for it in shells that draw the head of a note
 * themselves.
 */
export const pickIcon = (objectId: string): void => {
  const object = loadedObject(objectId)
  // Nothing opens for a note that isn't loaded or is in the trash.
  if (!object || !isLive(object)) return
  root ??= addRoot()
  // Empties the root without unmounting it, because an unmounted root can't render again.
  const close = () => root?.render(null)
  const choose = async (icon: string | undefined) => {
    // The dialog stays open if the icon wasn't written, so the choice can be repeated.
    if (await writeWhileLive(objectId, { icon })) close()
  }
  const title = translate("iconCover.chooseIcon")
  // The object is the one read at opening, so removal is offered only if the note had an icon
  // then. A call for another note replaces the content of the same root.
  root.render(
    <TooltipProvider delay={0}>
      <Dialog open onOpenChange={close}>
        <DialogContent plain title={title} className="w-auto!">
          <LazyEmojiPicker
            title={title}
            remove={readIcon(object) ? translate("iconCover.remove") : null}
            onSelect={icon => void choose(icon)}
          />
        </DialogContent>
      </Dialog>
    </TooltipProvider>,
  )
}
