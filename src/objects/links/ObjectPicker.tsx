/** A searchable list of objects to link to, which can also create a new one. */
import { Plus } from "lucide-react"
import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { AddValuePopover } from "../properties/AddValuePopover.tsx"
import { AddValueButton } from "../properties/PropertyGrid.tsx"
import type { ObjectChoicesProps } from "./ObjectChoices.tsx"

/**
 * Fields not declared here belong to the list and are passed on to it unchanged, except for
 * `onPick` and `onCreate`, which are wrapped.
 */
interface ObjectPickerProps extends ObjectChoicesProps {
  readonly empty: boolean
  readonly hint: string
  /** Closes after the first choice. */
  readonly single?: boolean
  /** Opens above its button, so that it doesn't cover the actions of the dialog. */
  readonly inDialog?: boolean
}

/**
 * The import of the list above is type-only, so its module is fetched by this dynamic import and
 * not along with the picker.
 */
const ObjectChoices = lazyComponentKeepLoaded<ObjectChoicesProps>(
  async () => (await import("./ObjectChoices.tsx")).ObjectChoices,
  null,
  { typed: true },
)

export const ObjectPicker = ({
  empty,
  hint,
  single = false,
  inDialog = false,
  onPick,
  onCreate,
  ...choices
}: ObjectPickerProps) => {
  const [isOpen, setOpen] = useState(false)
  // Does nothing unless `single` is set, so by default the popover stays open and several objects
  // can be picked in a row.
  const close = () => single && setOpen(false)
  return (
    <AddValuePopover
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        inDialog && empty ? (
          <Button look="outline">
            <Plus aria-hidden className="size-3.5" />
            {hint}
          </Button>
        ) : (
          <AddValueButton empty={empty} hint={hint} />
        )
      }
      label={hint}
      side={inDialog ? "top" : "bottom"}
      data-add-picker=""
      className="w-72 p-0!"
    >
      <ObjectChoices
        {...choices}
        onPick={id => {
          // The caller is told first, then the popover closes.
          onPick(id)
          close()
        }}
        onCreate={
          onCreate &&
          (query => {
            // Without an `onCreate` from the caller the list gets undefined, not a wrapper that
            // would do nothing. Closing doesn't wait for an asynchronous creation to finish.
            onCreate(query)
            close()
          })
        }
      />
    </AddValuePopover>
  )
}
