/** Turns a line into a note of its own; a link to that remains in its place. */
import { useEffect, useRef, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { liveObjects } from "#data/objects/findObjects.ts"
import { defaultTemplateChoice } from "#data/objects/templateChoice.ts"
import { descendantIds } from "#model/blocks/treeReading.ts"
import { collapseSpace } from "#model/content/contentText.ts"
import { type Issue, toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import {
  conversionClasses,
  keepsFirstBlock,
  treeKeyOfBlock,
} from "#model/snapshots/convertBlocks.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { titleClashes } from "#model/titles/titleConflicts.ts"
import { normalizeTitle } from "#model/titles/titleKeys.ts"
import { AlertDialog, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { Field, TextField } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { Select } from "#shared/controls/Select.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { NameConflicts } from "../links/NameConflicts.tsx"
import { applyBlockConversion, contentToPlainText, conversionSnapshot } from "./blockConversion.ts"
import { closeConversion, conversionClassPref, conversionStore } from "./conversionRequest.ts"

interface Loaded {
  /**
   * Handed on to `applyBlockConversion`, so the conversion starts from the same state that the
   * dialog describes.
   */
  readonly snapshot: StoreSnapshot
  /**
   * The text as it was read, with its spacing; only the suggested name gets collapsed spaces.
   */
  readonly text: string
  /** The number of lines below the block. */
  readonly below: number
  readonly isRich: boolean
}

/**
 * Rejects with `convert.invalid` if `conversionSnapshot` refuses the note or the block; the form
 * then shows that as its error.
 */
const load = async (sourceId: string, blockId: string): Promise<Loaded> => {
  const snapshot = await conversionSnapshot(sourceId, blockId)
  // The block may be in another tree than the one stored under the note's own id, so the key is
  // looked up first.
  const tree = snapshot.trees.get(treeKeyOfBlock(snapshot, sourceId, blockId) ?? sourceId)!
  const { content } = tree.blocks.get(blockId)!
  return {
    snapshot,
    text: await contentToPlainText(content),
    below: [...descendantIds(tree, blockId)].length,
    isRich: keepsFirstBlock(content),
  }
}

interface ConversionFormProps {
  readonly sourceId: string
  readonly blockId: string
  readonly pane: string
}

const ConversionForm = ({ sourceId, blockId, pane }: ConversionFormProps) => {
  const isBusy = useOutlineStore(({ mergeBusy }) => mergeBusy)
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  // Null until the first read succeeds. An empty string is different: it is a field that the user
  // has cleared, and `??` leaves it empty when the note is read again.
  const [name, setName] = useState<string | null>(null)
  // Passed as a function, so React reads the preference only on mounting. A choice made here stays
  // local until `applyBlockConversion` has written the conversion and stores it.
  const [classId, setClassId] = useState(conversionClassPref.read)
  const [error, setError] = useState<Issue | string | null>(null)
  // Only a trigger: a new number makes the effect below load the note again.
  const [reads, setReads] = useState(0)
  const field = useRef<HTMLInputElement>(null)
  const forgetText = useKeptText(field, `convert ${blockId}`)
  // Used by the cancel button and after success. Escape or a click outside reaches
  // `closeConversion` through the dialog instead, without calling `forgetText`.
  const leave = () => {
    forgetText()
    closeConversion()
  }
  useEffect(() => {
    let isShown = true
    load(sourceId, blockId).then(
      next => {
        // A read can end after the form has closed or after a newer read has begun; its result
        // must not replace the present state.
        if (!isShown) return
        setLoaded(next)
        // If the note is read again, a name that the user has typed stays.
        setName(typed => typed ?? collapseSpace(next.text))
      },
      failure => isShown && setError(toIssue(failure)),
    )
    // Runs on unmounting and before each new read, so at most the latest read may set state.
    return () => {
      isShown = false
    }
  }, [sourceId, blockId, reads])
  const title = name ?? ""
  // Depends on the chosen class as well as on the title, so it is computed at each render and not
  // only when the name changes.
  const conflicts = titleClashes(title, { id: "", objectClassId: classId }, liveObjects())
  // `loaded` has to be checked besides the title, because the name outlasts a refresh while the
  // snapshot is gone. A title that normalizes to nothing is refused as well.
  const canConvert = loaded && !isBusy && !conflicts.length && normalizeTitle(title) !== ""
  const submit = async () => {
    // The Enter key calls this directly, so the disabled state of the button is not enough.
    if (!canConvert) return
    setError(null)
    try {
      // The link keeps the wording of the line, not the new title: if "Call Ann" is renamed to
      // "Phone Ann" here, the label passed on is still "Call Ann".
      const { snapshot, text: label } = loaded
      await applyBlockConversion(snapshot, { sourceId, blockId, pane, title, classId, label })
      // Reached only after the write has succeeded. On failure the dialog stays open with the name
      // and class, and offers to read the note again.
      leave()
    } catch (failure) {
      setError(toIssue(failure))
    }
  }
  const refresh = () => {
    // Makes the field read-only and blocks converting until the new snapshot is there, so that the
    // old one can't be written meanwhile.
    setLoaded(null)
    setError(null)
    setReads(reads + 1)
  }
  // Follows the same order as `applyBlockConversion`, which loads a template only for a block
  // without children; so the text mentions the template only if there are no lines below.
  const hasTemplate = defaultTemplateChoice(classId) !== "blank"
  // Parts that don't apply are false and are filtered out before joining. With 3 lines below and
  // rich content there are two sentences; with no lines, no template and plain content the
  // paragraph is left out.
  const body = loaded && [
    loaded.below
      ? translate("convert.children", { count: loaded.below })
      : hasTemplate && translate("convert.template"),
    loaded.isRich && translate("convert.original"),
  ]
  // While a write runs, Escape and clicks outside must not dismiss the form, or its result and a
  // possible error would have no place to appear.
  const keepOpen = (event: Event) => isBusy && event.preventDefault()
  return (
    <DialogContent
      width="sm"
      title={translate("convert.title")}
      description={translate("convert.description")}
      data-block-conversion=""
      onEscapeKeyDown={keepOpen}
      onInteractOutside={keepOpen}
      actions={
        <>
          <Button disabled={isBusy} onClick={leave}>
            {translate("merge.cancel")}
          </Button>
          <Button look="primary" disabled={!canConvert} onClick={() => void submit()}>
            {translate(isBusy ? "convert.working" : "convert.confirm")}
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-1 gap-3.5 text-sm">
        <TextField
          ref={field}
          label={translate("convert.name")}
          value={title}
          // Read-only and not disabled, as a disabled field loses the focus.
          readOnly={!loaded || isBusy}
          onChange={event => setName(event.target.value)}
          onKeyDown={event => {
            // Enter also confirms a candidate in an input method; that key press must not submit a
            // half-written name.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void submit()
          }}
        />
        <Field label={translate("convert.type")}>
          {({ id }) => (
            <Select
              id={id}
              value={classId}
              disabled={isBusy}
              onChange={setClassId}
              options={conversionClasses.map(each => ({
                value: each,
                label: classLabel(each),
                icon: <ClassIcon classId={each} className={classIconColor(each)} />,
              }))}
            />
          )}
        </Field>
        {body?.some(Boolean) && (
          <p className="text-compact text-muted-foreground">{body.filter(Boolean).join(" ")}</p>
        )}
        <NameConflicts conflicts={conflicts} />
        {error && (
          <InlineAlert
            kind="error"
            action={
              <Button size="sm" disabled={isBusy} onClick={refresh}>
                {translate("convert.refresh")}
              </Button>
            }
          >
            {issueText(error)}
          </InlineAlert>
        )}
      </div>
    </DialogContent>
  )
}

/**
 * The form is keyed by note and block, so a request for another block starts with fresh state
 * instead of the previous name and error. The alert is separate, as it shows failures of
 * conversions that have no form, such as those to tasks.
 */
export const BlockConversionDialog = () => {
  const { request, error } = useStateStore(conversionStore, state => state)
  const isBusy = useOutlineStore(({ mergeBusy }) => mergeBusy)
  return (
    <>
      <Dialog open={request !== null} onOpenChange={open => !open && !isBusy && closeConversion()}>
        {request && <ConversionForm key={`${request.sourceId}:${request.blockId}`} {...request} />}
      </Dialog>
      <AlertDialog
        open={error !== null}
        onOpenChange={open => !open && conversionStore.setState({ error: null })}
        title={translate("convert.title")}
        description={issueText(error)}
      >
        <AlertDialogCancel>{translate("merge.cancel")}</AlertDialogCancel>
      </AlertDialog>
    </>
  )
}
