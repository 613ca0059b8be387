/** Asks for the name of a template that is made from selected blocks. */
import { useRef, useState } from "react"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { type BlockTemplateDraft, blockTemplateDraftStore } from "./blockTemplateDraft.ts"
import { createBlockTemplate } from "./templateObjects.ts"

/**
 * The draft is also the open state of the dialog, so clearing it closes the dialog and unmounts
 * the form.
 */
const close = (): void => blockTemplateDraftStore.setState({ draft: null })

/**
 * Keeps the typed name apart from the draft, which stays unchanged as the fallback for an empty
 * name.
 */
const SaveForm = ({ draft }: { readonly draft: BlockTemplateDraft }) => {
  const [name, setName] = useState(draft.name)
  const [isSaving, setSaving] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const forgetText = useKeptText(field, `template ${draft.name}`)
  // Cancel and a finished save both leave this way, so the kept text is dropped with the draft.
  // After a failed save it isn't called, and the typed name stays in the open form.
  const leave = () => {
    forgetText()
    close()
  }
  const save = async () => {
    // Enter in the field calls this without the button, so disabling the button alone wouldn't
    // stop a second save.
    if (isSaving) return
    setSaving(true)
    try {
      // A name of spaces only is trimmed to nothing and replaced: with the draft name "Agenda", it
      // is created as "Agenda".
      const { id, title } = await createBlockTemplate(name.trim() || draft.name, draft.specs)
      leave()
      showToast(translate("saveBlockTemplate.done", { name: title }), {
        action: { label: translate("saveBlockTemplate.open"), run: () => navigateToObject(id) },
      })
    } catch (error) {
      toastFailure(error)
      // Needed only after a failure, so that the user can try again; after a success the form is
      // gone.
      setSaving(false)
    }
  }
  return (
    <DialogContent
      width="sm"
      title={translate("saveBlockTemplate.title")}
      description={translate("saveBlockTemplate.hint", { count: draft.specs.length })}
      onOpenAutoFocus={event => {
        // Stops the dialog from placing the focus itself, so that the selection of the whole name
        // below stands.
        event.preventDefault()
        field.current?.select()
      }}
      actions={
        <>
          <Button onClick={leave}>{translate("dataMenu.cancel")}</Button>
          <Button look="primary" disabled={isSaving} onClick={() => void save()}>
            {translate("saveBlockTemplate.save")}
          </Button>
        </>
      }
    >
      <TextInput
        ref={field}
        aria-label={translate("saveBlockTemplate.name")}
        value={name}
        onChange={event => setName(event.target.value)}
        onKeyDown={event => {
          // An Enter that confirms an input method's composition belongs to the text and must not
          // save.
          if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void save()
        }}
      />
    </DialogContent>
  )
}

/**
 * The form's key joins the name and the number of blocks, so a draft that differs in either gets a
 * fresh form instead of the name typed for the one before.
 */
export const SaveBlockTemplateDialog = () => {
  const draft = useStateStore(blockTemplateDraftStore, state => state.draft)
  return (
    <Dialog open={draft !== null} onOpenChange={isOpen => !isOpen && close()}>
      {draft && <SaveForm key={`${draft.name}:${draft.specs.length}`} draft={draft} />}
    </Dialog>
  )
}
