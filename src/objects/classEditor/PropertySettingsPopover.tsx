/** A popover that adds a property and then shows its settings. */
import { type ReactElement, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { storedClassesStore } from "#data/objects/definitionStores.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"

/**
 * The panel's module is fetched by a dynamic import, so it is not among the static imports of this
 * module.
 */
const PropertyPanel = lazyComponentKeepLoaded(
  async () => (await import("./PropertyPanel.tsx")).PropertyPanel,
  null,
  { typed: true },
)

/** The present definition of the class, which may also be changed elsewhere. */
export const useClassDefinition = (classId: string): ClassDefinition | undefined =>
  useStateStore(storedClassesStore, () => classDefinition(classId))

interface PropertySettingsPopoverProps {
  readonly classId: string
  /** The button that opens the popover. */
  readonly children: ReactElement
  readonly align?: "start" | "end"
}

export const PropertySettingsPopover = ({
  classId,
  children,
  align = "start",
}: PropertySettingsPopoverProps) => {
  // Undefined if the class has no definition; the popover can then still open, but without a panel
  // in it.
  const def = useClassDefinition(classId)
  const [isOpen, setOpen] = useState(false)
  const [chosenId, setChosenId] = useState<string | null>(null)
  // Looked up again at each render instead of being kept in state, so the panel gets the property
  // as it is now. If the property disappears, this becomes undefined, and the label returns to
  // that for adding.
  const property = def?.properties.find(({ id }) => id === chosenId)
  const change = (open: boolean) => {
    setOpen(open)
    // Without this, the next opening would start with the property chosen last instead of with
    // adding one. The panel's `close` takes the same path, so both ways of closing forget the
    // choice.
    if (!open) setChosenId(null)
  }
  return (
    <Popover open={isOpen} onOpenChange={change}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        label={translate(property ? "objectTypes.editProperty" : "objectTypes.addProperty")}
        align={align}
        className="w-80 overflow-hidden p-0!"
      >
        {def && (
          <PropertyPanel
            def={def}
            property={property}
            choose={setChosenId}
            close={() => change(false)}
          />
        )}
      </PopoverContent>
    </Popover>
  )
}
