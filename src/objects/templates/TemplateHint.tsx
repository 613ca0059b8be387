/** Offers templates below an empty note. */
import { FileText, Settings2 } from "lucide-react"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { isBodyLoading, useIsBodyLoading } from "#data/bodies/bodyLoading.ts"
import {
  officialTemplateFor,
  officialTemplatesStore,
  type TemplateChoice,
} from "#data/objects/definitionStores.ts"
import {
  defaultTemplateChoice,
  defaultTemplates,
  loadTemplateBody,
  ownTemplates,
} from "#data/objects/templateChoice.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { firstEmptyBlock, isBlankTree } from "#model/blocks/blockSpecs.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabelWithUnit } from "#model/objects/classLabels.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { classOfTemplateKey, templateKeyOf } from "#model/objects/templateKeys.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { withTemplateIds } from "./templateObjects.ts"

/**
 * One row of the hint. The choice is "official" or the id of one of the user's own templates, and
 * it doubles as the React key, so it must be unique in the list.
 */
interface Entry {
  readonly choice: TemplateChoice
  readonly name: string
}

/** The templates to offer, with the default one first. */
const entriesFor = (key: string): Entry[] => {
  const official = officialTemplateFor(key)
  // A template without a title gets a general name, as its row would otherwise have no text.
  const own = ownTemplates(key).map(({ id, title }) => ({
    choice: id,
    name: title || translate("templates.myTemplate"),
  }))
  // Without an official template the list may be empty, and then Entries renders nothing, not even
  // the button for managing templates.
  const entries = official ? [{ choice: "official", name: official.name }, ...own] : own
  const usual = defaultTemplateChoice(key)
  // Sorting is stable, so only the default moves: official, A, B with B as the default becomes B,
  // official, A. If the default isn't in the list, each comparison gives 0 and the order stays.
  // Both possible arrays were made above, so sorting in place changes no shared list.
  return entries.sort((a, b) => Number(b.choice === usual) - Number(a.choice === usual))
}

/**
 * A tree that isn't in the store counts as not blank. Without this, the hint could appear for a
 * note whose content is simply not known yet.
 */
const isBodyBlank = ({ trees }: OutlineState, objectId: string): boolean => {
  const tree = trees.get(objectId)
  return tree !== undefined && isBlankTree(tree)
}

/**
 * Loads the template and swaps it in for the blank body. The caret is expected before the load
 * starts, and each way out that doesn't place it must call caret.leave(), including the one for
 * errors.
 */
const applyTemplate = async (pane: string, object: ObjectRecord, choice: TemplateChoice) => {
  const { id } = object
  const key = templateKeyOf(object.objectClassId, object.properties)
  const caret = expectCaret(existingNote(id))
  try {
    const specs = await loadTemplateBody(key, choice)
    // If the user has begun to write meanwhile, the text stays.
    if (!isBodyBlank(outlineStore.getState(), id) || isBodyLoading(id)) return caret.leave()
    // The load may take a while, and the user may have gone elsewhere. The caret is placed only if
    // this expectation is still the last one or this pane is being edited.
    const isHere = caret.isLast() || outlineStore.getState().editing?.pane === pane
    // Editing ends before the swap, since the block being edited can be one of those that are
    // replaced.
    if (isHere) setEditing(null)
    const blocks = withTemplateIds(id, key, choice, specs)
    // No known bodies are passed, as the note was found blank just above. The switch dialog, which
    // also replaces untouched templates, passes them.
    const { changed, tree } = dispatch({ type: "swapTemplate", blocks, known: [] }, undefined, pane)
    if (changed) emitEvent("template.applied", { objectId: id, scope: "page" })
    // Falsy if nothing changed, and also if the template has no empty block to write in; in both
    // cases the caret is given up.
    const first = changed && firstEmptyBlock(tree)
    if (first && isHere) setEditing({ pane, id: first, caret: "end" })
    else caret.leave()
  } catch (error) {
    // Gives up the caret here and passes the error on, as the click handler is what shows it.
    caret.leave()
    throw error
  }
}

const Entries = ({ pane, object }: { readonly pane: string; readonly object: ObjectRecord }) => {
  const key = templateKeyOf(object.objectClassId, object.properties)
  // Needed for the label of the default row, and also to render again when the default changes,
  // because entriesFor reads it outside of React.
  const usual = useStateStore(defaultTemplates.store, () => defaultTemplateChoice(key))
  // The value isn't used. The subscription renders the list again when the official templates
  // change.
  useStateStore(officialTemplatesStore, ({ templates }) => templates)
  const entries = entriesFor(key)
  if (!entries.length) return null
  const row =
    "flex min-h-8 max-w-full items-center gap-2.5 rounded-md px-2 text-start transition-colors hover:bg-accent hover:text-foreground touch:min-h-11"
  return (
    <section
      data-template-hint=""
      aria-label={translate("templates.emptyHint")}
      className="-mx-2 mt-6 grid justify-items-start gap-px text-sm text-muted-foreground"
    >
      <p className="mb-1 px-2 text-compact">{translate("templates.emptyHint")}</p>
      {entries.map(({ choice, name }) => (
        <button
          key={choice}
          type="button"
          className={row}
          onClick={() => void applyTemplate(pane, object, choice).catch(toastFailure)}
        >
          <FileText aria-hidden className="size-4 flex-none opacity-70" />
          <span className="truncate">{name}</span>
          <span className="flex-none text-xs">
            {[
              choice === "official" && translate("templates.official"),
              choice === usual && translate("templates.default"),
            ]
              .filter(Boolean)
              .join(" · ")}
          </span>
        </button>
      ))}
      <button
        type="button"
        className={row}
        title={classLabelWithUnit(key)}
        onClick={() => openSettingsDialog("types", classOfTemplateKey(key))}
      >
        <Settings2 aria-hidden className="size-4 flex-none opacity-70" />
        {translate("templates.manage")}
      </button>
    </section>
  )
}

export const TemplateHint = ({
  pane,
  objectId,
}: {
  /**
   * The pane that shows the note. The swap is dispatched for it, and the caret is set in it.
   */
  readonly pane: string
  readonly objectId: string
}) => {
  const isBlank = useOutlineStore(state => isBodyBlank(state, objectId))
  const isLoading = useIsBodyLoading(objectId)
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  if (!isBlank || isLoading || !object || !isLive(object)) return null
  // Entries is a component of its own, so its store subscriptions exist only while the hint is
  // shown.
  return hasNotes(object.objectClassId) ? <Entries pane={pane} object={object} /> : null
}
