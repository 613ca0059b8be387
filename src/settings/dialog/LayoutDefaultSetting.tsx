/** How notes open that have no layout of their own: all of them, or those of one type. */
import { useState } from "react"
import {
  countLayoutChanges,
  type NoteLayout,
  type NoteLayoutDefaults,
  noteLayoutDefaults,
  noteLayoutLabel,
  systemLayout,
  withSystemLayout,
  withTypeLayout,
} from "#data/objects/noteLayouts.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Choices } from "#shared/controls/Choices.tsx"

/**
 * "default" exists only in the control. It stands for having no layout of one's own and is turned
 * into null before anything is saved.
 */
type Choice = NoteLayout | "default"

interface Pending {
  /**
   * The complete new defaults, saved as they are on confirmation.
   */
  readonly next: NoteLayoutDefaults
  /** How many notes would look different. */
  readonly count: number
  /**
   * The layout named in the question, which is never "default".
   */
  readonly layout: NoteLayout
}

/**
 * With a classId this sets the layout for one type, without one the layout for all notes. Only a
 * type can follow the general default, so only then is that option offered.
 */
export const LayoutDefaultSetting = ({ classId }: { readonly classId?: string }) => {
  const { value: defaults, ready } = useStateStore(noteLayoutDefaults.store, state => state)
  // Set while a choice waits for confirmation. The control keeps showing the saved value
  // meanwhile, as nothing has been stored yet.
  const [pending, setPending] = useState<Pending | null>(null)
  // Until the defaults are loaded, a choice would be built on incomplete values. The return comes
  // after all hooks, so their order stays the same.
  if (!ready) return null
  const system = systemLayout(defaults)
  const label = (layout: NoteLayout) => translate(noteLayoutLabel(layout))
  const own: Choice = classId ? (defaults.types?.[classId] ?? "default") : system
  const choose = (choice: Choice) => {
    const layout = choice === "default" ? null : choice
    // Without a classId, "default" isn't offered, so the fallback to system merely keeps the value
    // from being null.
    const next = classId
      ? withTypeLayout(defaults, classId, layout)
      : withSystemLayout(defaults, layout ?? system)
    // Counted over the notes as they are at the moment of choosing; getState() reads them without
    // subscribing.
    const count = countLayoutChanges(outlineStore.getState().objects.values(), defaults, next)
    // Only a choice that affects existing notes asks first; with a count of 0 it is saved at once.
    // If the general layout is "outline" and a type goes from "document" to "default", layout is
    // null and the question names "outline".
    if (count) setPending({ next, count, layout: layout ?? system })
    else void noteLayoutDefaults.set(next)
  }
  return (
    <>
      <Choices<Choice>
        label={translate("noteLayout.menu")}
        value={own}
        onChange={choose}
        options={[
          ...(classId
            ? [
                {
                  value: "default" as const,
                  label: translate("noteLayout.followSystem", { layout: label(system) }),
                },
              ]
            : []),
          { value: "outline", label: label("outline") },
          { value: "document", label: label("document") },
        ]}
      />
      {pending && (
        <AlertDialog
          open
          onOpenChange={isOpen => !isOpen && setPending(null)}
          title={translate("noteLayout.confirmTitle", { layout: label(pending.layout) })}
          description={translate("noteLayout.confirmBody", {
            count: pending.count,
            layout: label(pending.layout),
          })}
        >
          <AlertDialogCancel>{translate("noteLayout.cancel")}</AlertDialogCancel>
          <AlertDialogAction onClick={() => void noteLayoutDefaults.set(pending.next)}>
            {translate("noteLayout.confirm")}
          </AlertDialogAction>
        </AlertDialog>
      )}
    </>
  )
}
