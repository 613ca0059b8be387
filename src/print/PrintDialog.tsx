/*
 * Asks for the print options and starts printing. The dialog is open as long as the store holds an
 * object id; the button and the Enter key both lead to the same start, which closes the dialog,
 * waits until it has left the page and then hands the id to runPrint. The checkbox writes straight
 * to a preference, so its value outlasts the dialog.
 */
import type { KeyboardEvent } from "react"
import { setPref, usePref } from "#data/prefs/preference.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { closePrintDialog, printDialogStore, withPropertiesPref } from "./printDialogStore.ts"
import { waitForDialogGone } from "./printWaits.ts"
import { runPrint } from "./runPrint.ts"

export const PrintDialog = () => {
  const objectId = useStateStore(printDialogStore, state => state.objectId)
  const withProperties = usePref(withPropertiesPref)

  const print = async () => {
    // Also narrows the type. The id read here stays valid after closing, as this function keeps
    // the value of its own render.
    if (!objectId) return
    closePrintDialog()
    await waitForDialogGone()
    await runPrint(objectId, { withProperties })
  }
  // Failures of the waiting and of the printing both end up in a toast, since nothing awaits this
  // call.
  const start = () => void print().catch(toastFailure)

  /** Enter starts printing, unless a button has the focus. */
  const startByKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return
    // Enter on Cancel must cancel, so real buttons keep their own key handling. The checkbox is a
    // button too, but there Enter should print.
    if ((event.target as Element).closest("button:not([role=checkbox])")) return
    // Otherwise Enter would also toggle a focused checkbox.
    event.preventDefault()
    start()
  }

  return (
    <Dialog open={objectId !== null} onOpenChange={isOpen => !isOpen && closePrintDialog()}>
      <DialogContent
        data-print-dialog=""
        width="sm"
        title={translate("print.menu")}
        description={translate("print.hint")}
        onKeyDown={startByKey}
        actions={
          <>
            <Button data-print-cancel="" onClick={closePrintDialog}>
              {translate("print.cancel")}
            </Button>
            <Button look="primary" onClick={start}>
              {translate("print.action")}
            </Button>
          </>
        }
      >
        {/* biome-ignore lint/a11y/noLabelWithoutControl: The checkbox is a button that it labels. */}
        <label className="flex items-center gap-2.5 py-1 touch:min-h-11">
          <Checkbox
            checked={withProperties}
            onCheckedChange={checked => setPref(withPropertiesPref, checked === true)}
          />
          {translate("print.withProperties")}
        </label>
      </DialogContent>
    </Dialog>
  )
}
