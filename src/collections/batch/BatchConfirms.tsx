/** Questions before the type or the layout of many notes changes. */

import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { applyConversion, type ConversionPlan } from "./conversion.ts"
import { type LayoutPlan, layoutChoiceLabel, writeBatchLayout } from "./layoutPlan.ts"

interface ConfirmProps<Plan> {
  readonly plan: Plan
  readonly onClose: () => void
}

export const ConvertConfirm = ({ plan, onClose }: ConfirmProps<ConversionPlan>) => {
  const { changes, unchanged, skipped, targetClassId } = plan
  const type = classLabel(targetClassId)
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={translate("bulkEdit.convertConfirmTitle", { count: changes.length, type })}
      description={translate("bulkEdit.convertConfirmNote", { key: combinationLabel("Mod+KeyZ") })}
      body={
        <div className="grid gap-1 text-muted-foreground">
          {unchanged > 0 && (
            <p>{translate("bulkEdit.convertUnchanged", { count: unchanged, type })}</p>
          )}
          {skipped > 0 && <p>{translate("bulkEdit.convertSkippedNote", { count: skipped })}</p>}
        </div>
      }
    >
      <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
      <AlertDialogAction onClick={() => void applyConversion(plan)}>
        {translate("bulkEdit.convertConfirmAction")}
      </AlertDialogAction>
    </AlertDialog>
  )
}

export const LayoutConfirm = ({ plan, onClose }: ConfirmProps<LayoutPlan>) => {
  const layout = layoutChoiceLabel(plan.choice)
  return (
    <AlertDialog
      open
      onOpenChange={isOpen => !isOpen && onClose()}
      title={translate("noteLayout.batchConfirmTitle", { layout })}
      description={translate("noteLayout.batchConfirmBody", {
        count: plan.changes.length,
        layout,
      })}
    >
      <AlertDialogCancel>{translate("noteLayout.cancel")}</AlertDialogCancel>
      <AlertDialogAction onClick={() => void writeBatchLayout(plan)}>
        {translate("noteLayout.confirm")}
      </AlertDialogAction>
    </AlertDialog>
  )
}
