/** Adds a property, and goes on to its options or its target. */
import { type ReactElement, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { AddPropertyPanel } from "./AddPropertyPanel.tsx"
import { PropertySettings } from "./PropertySettings.tsx"
import { useClassDefinition } from "./useClassDefinition.ts"

interface PropertySettingsPopoverProps {
  readonly classId: string
  /** The button that opens it. */
  readonly children: ReactElement
  readonly align?: "start" | "end"
}

export const PropertySettingsPopover = ({
  classId,
  children,
  align = "start",
}: PropertySettingsPopoverProps) => {
  const def = useClassDefinition(classId)
  const [isOpen, setOpen] = useState(false)
  const [chosenId, setChosenId] = useState<string | null>(null)
  const property = def?.properties.find(({ id }) => id === chosenId)
  const change = (open: boolean) => {
    setOpen(open)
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
        {def && property && (
          <PropertySettings
            key={property.id}
            def={def}
            property={property}
            onClose={() => change(false)}
            onSwitch={setChosenId}
          />
        )}
        {def && !property && (
          <AddPropertyPanel
            def={def}
            onAdded={(id, hasMoreSettings) => {
              if (id && hasMoreSettings) setChosenId(id)
              else change(false)
            }}
          />
        )}
      </PopoverContent>
    </Popover>
  )
}
