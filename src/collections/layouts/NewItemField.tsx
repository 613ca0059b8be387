/** Makes objects in a group of a view, one after the other. */
import { Plus } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { inSeries, NewTitleField } from "../controls/NewTitleField.tsx"
import type { ViewGroup } from "../views/queryCollection.ts"

interface NewItemFieldProps {
  readonly group: ViewGroup
  /** Only one group of a view has its field open. */
  readonly active: boolean
  readonly onStart: () => void
  readonly onDone: () => void
  readonly onCreate: (group: ViewGroup, title: string) => Promise<unknown>
  /**
   * Lets the field fill its container instead of taking a fixed width.
   */
  readonly wide?: boolean
}

export const NewItemField = ({
  group,
  active,
  onStart,
  onDone,
  onCreate,
  wide = false,
}: NewItemFieldProps) => {
  // Closing the field unmounts it, so whatever state it holds is gone when the group is opened
  // again.
  if (!active) {
    return (
      <Button
        look="quiet"
        size="sm"
        className="font-normal! text-muted-foreground"
        onClick={onStart}
      >
        <Plus aria-hidden className="size-3.5" />
        {translate("notesDb.newHere")}
      </Button>
    )
  }
  // A group with a preset but an empty label gets the general wording, since there is nothing to
  // name it by.
  const placeholder =
    group.preset && group.label
      ? translate("notesDb.newIn", { value: group.label })
      : translate("notesDb.newTitle")
  // The field knows titles only; the group is bound here, so a new object goes to the group whose
  // field was open.
  return (
    <NewTitleField
      label={placeholder}
      placeholder={placeholder}
      onCreate={inSeries(title => onCreate(group, title))}
      onLeave={onDone}
      className={wide ? "h-7! w-full" : "h-7! w-80!"}
    />
  )
}
