/** Replaces the template of a note that the user hasn't written in yet. */
import { useEffect, useState } from "react"
import { templateSwitch } from "#core/navigation/dialogs/dialogStores.ts"
import { useIsBodyLoading } from "#data/bodies/bodyLoading.ts"
import { officialTemplateFor, type TemplateChoice } from "#data/objects/definitionStores.ts"
import { loadTemplateBody, ownTemplates } from "#data/objects/templateChoice.ts"
import { type BlockSpec, normalizePart } from "#model/blocks/block.ts"
import { isBlankSpecs, sameSpecs, specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { templateKeyOf } from "#model/objects/templateKeys.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { TemplateBadge } from "./TemplateBanner.tsx"
import { starterNotesBody, withTemplateIds } from "./templateObjects.ts"

/**
 * A row of the dialog. The choice is "official", "blank" or the id of one of the user's own
 * templates.
 */
interface Option {
  readonly choice: TemplateChoice
  readonly name: string
  /** Null while the text of the template isn't on this device. */
  readonly body: readonly BlockSpec[] | null
}

/**
 * Lists the official template if there is one, then the user's own, then the blank one. The bodies
 * load in parallel, and Promise.all keeps this order. Each failure is caught by itself and becomes
 * a null body, so one template that can't be loaded disables its row but doesn't reject the list.
 */
const loadOptions = (key: string): Promise<Option[]> => {
  const official = officialTemplateFor(key)
  const options = [
    ...(official ? [{ choice: "official", name: official.name }] : []),
    ...ownTemplates(key).map(({ id, title }) => ({ choice: id, name: title })),
    { choice: "blank", name: translate("templates.blank") },
  ]
  return Promise.all(
    options.map(async option => ({
      ...option,
      body: await loadTemplateBody(key, option.choice).catch(() => null),
    })),
  )
}

const onClose = templateSwitch.close

/**
 * Offers a switch only while the note's body is blank or equals a known template, as the swap
 * replaces what is there.
 */
const SwitchDialog = ({ object }: { readonly object: ObjectRecord }) => {
  const { id } = object
  const key = templateKeyOf(object.objectClassId, object.properties)
  // Null until the bodies have loaded; meanwhile placeholder lines are shown.
  const [options, setOptions] = useState<readonly Option[] | null>(null)
  const tree = useOutlineStore(({ trees }) => trees.get(id))
  const isLoading = useIsBodyLoading(id)
  useEffect(() => {
    // Belongs to one run of the effect. If the key changes or the dialog closes during a load, the
    // cleanup sets it to false, and the late result can't overwrite newer options.
    let isOpen = true
    // Options of the previous key must not stay clickable while those of the new one load.
    setOptions(null)
    void loadOptions(key).then(loaded => isOpen && setOptions(loaded))
    return () => {
      isOpen = false
    }
  }, [key])
  // Brings the note into the same form as the template bodies, from its top-level blocks down, so
  // that sameSpecs can compare them.
  const current = tree ? specsFromTree(tree, childrenOf(tree, null)) : []
  // Bodies that a note may have without the user having written in it. Those that failed to load
  // are left out, so a note made from such a template can't be recognized by it.
  const known = [...(options ?? []).flatMap(({ body }) => (body ? [body] : [])), starterNotesBody]
  // Until the options are there, only the starter body is known, and an untouched template would
  // pass for the user's own text. While the body loads, the comparison would rest on content that
  // isn't final.
  const isEnabled =
    options !== null &&
    !isLoading &&
    (isBlankSpecs(current) || known.some(specs => sameSpecs(current, specs)))
  const apply = ({ choice, body }: Option) => {
    // The rows of such options are disabled; the check also narrows the type for the calls below.
    if (!body) return
    const main = outlineStore.getState().panes.get("main")
    // The same object can be open in the main pane on another part. Only if its notes are shown
    // does the swap go through the pane; otherwise it names the object directly.
    const isShown = main?.objectId === id && normalizePart(main.part) === "notes"
    // The block being edited may be among those replaced, so editing ends first.
    setEditing(null)
    // Takes along the list of known bodies by which the dialog judged the note to be untouched.
    dispatch(
      { type: "swapTemplate", blocks: withTemplateIds(id, key, choice, body), known },
      undefined,
      isShown ? "main" : { objectId: id },
    )
    emitEvent("template.applied", { objectId: id, scope: "page" })
    onClose()
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        data-template-switch=""
        width="sm"
        title={translate("templates.change")}
        description={translate(
          isLoading
            ? "errors.bodyNotCached"
            : options && !isEnabled
              ? "templates.changeBlocked"
              : "templates.changeHint",
        )}
      >
        {options ? (
          <div className="grid gap-1.5 text-sm">
            {options.map(option => {
              // Compares the content and not an earlier choice, so two templates with equal blocks
              // are both marked as current and disabled.
              const isCurrent = option.body !== null && sameSpecs(option.body, current)
              return (
                <button
                  key={option.choice}
                  type="button"
                  disabled={!isEnabled || isCurrent || !option.body}
                  onClick={() => apply(option)}
                  className="flex min-h-10 items-center gap-2 rounded-md px-3 text-start shadow-[inset_0_0_0_1px_var(--border)] transition-colors hover:bg-accent disabled:bg-transparent disabled:text-muted-foreground max-md:min-h-11"
                >
                  <span className="truncate">{option.name}</span>
                  {option.choice === "official" && (
                    <TemplateBadge>{translate("templates.official")}</TemplateBadge>
                  )}
                  {(isCurrent || !option.body) && (
                    <span className="ms-auto flex-none text-xs">
                      {translate(isCurrent ? "templates.current" : "templates.notHereShort")}
                    </span>
                  )}
                </button>
              )
            })}
          </div>
        ) : (
          <SkeletonLines label={translate("common.loading")} />
        )}
      </DialogContent>
    </Dialog>
  )
}

export const TemplateSwitchDialog = () => {
  const { objectId } = useStateStore(templateSwitch.store, state => state)
  const object = useOutlineStore(({ objects }) => objects.get(objectId ?? ""))
  // Two notes of the same kind share a template key, and the loading effect wouldn't run again
  // between them. The object's id as the key gives each note a dialog with its own state.
  return object ? <SwitchDialog key={object.id} object={object} /> : null
}
