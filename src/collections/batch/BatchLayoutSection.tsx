/*
 * Offers a button for each layout choice and applies the chosen one to all objects passed in. A
 * click computes a plan, which opens the confirmation; the write happens there, not here. If no
 * object would change, the plan is null and no dialog opens.
 */
import { useState } from "react"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { Button } from "#shared/controls/Button.tsx"
import { LayoutConfirm } from "./BatchConfirms.tsx"
import {
  type LayoutPlan,
  layoutChangesFor,
  layoutChoiceLabel,
  layoutChoices,
} from "./layoutPlan.ts"

/** The layout of all notes that a view shows. */
export const BatchLayoutSection = ({ objects }: { readonly objects: readonly ObjectRecord[] }) => {
  // Holds the changes as computed at the click, so later changes to the objects passed in don't
  // alter an open question.
  const [plan, setPlan] = useState<LayoutPlan | null>(null)
  const n = formatNumber(objects.length)
  return (
    <section className="mt-3 grid gap-1.5 border-t border-border pt-3">
      <p className="text-xs text-muted-foreground">{translate("noteLayout.batchTitle", { n })}</p>
      <div className="flex flex-wrap gap-1.5">
        {layoutChoices.map(choice => (
          <Button key={choice} size="sm" onClick={() => setPlan(layoutChangesFor(objects, choice))}>
            {layoutChoiceLabel(choice)}
          </Button>
        ))}
      </div>
      {plan && <LayoutConfirm plan={plan} onClose={() => setPlan(null)} />}
    </section>
  )
}
