/** A button that shows the present choice and opens a list of all choices. */
import { ChevronDown } from "lucide-react"
import type { ComponentProps, ReactNode } from "react"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { propertyLabel, visibilityLabel } from "#model/objects/classLabels.ts"
import {
  type PropertyDefinition,
  type PropertyVisibility,
  visibilities,
} from "#model/objects/propertyKinds.ts"
import { Button } from "#shared/controls/Button.tsx"
import {
  Menu,
  MenuContent,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"

interface Choice<Value extends string> {
  readonly value: Value
  readonly label: ReactNode
}

/**
 * The button's own `value` and `onChange` are left out, so that both can be typed by the choices
 * instead.
 */
interface ChoiceMenuProps<Value extends string>
  extends Omit<ComponentProps<typeof Button>, "value" | "onChange"> {
  /**
   * Read out in place of the text in the button, so it should name the present choice too where
   * that matters.
   */
  readonly label: string
  /**
   * If no choice has this value, the button shows no text beside its arrow.
   */
  readonly value: Value
  readonly choices: readonly Choice<Value>[]
  /** Only called when the choice changes. */
  readonly onChange: (value: Value) => void
}

/**
 * The remaining props are spread after the defaults and replace them: `look="quiet"` wins over
 * "outline", and a `className` takes the place of the whole default one. The chosen value is not
 * kept here, so the caller has to pass the new one back in.
 */
export const ChoiceMenu = <Value extends string>({
  label,
  value,
  choices,
  onChange,
  ...button
}: ChoiceMenuProps<Value>) => (
  <Menu>
    <MenuTrigger asChild>
      <Button
        look="outline"
        size="sm"
        aria-label={label}
        className="max-w-44 font-normal aria-expanded:bg-accent"
        {...button}
      >
        <span className="inline-flex min-w-0 items-center gap-1.5 truncate">
          {choices.find(choice => choice.value === value)?.label}
        </span>
        <ChevronDown aria-hidden className="size-3.5 flex-none text-muted-foreground" />
      </Button>
    </MenuTrigger>
    <MenuContent align="end" className="max-h-72 max-w-72">
      <MenuRadioGroup
        value={value}
        onValueChange={next => next !== value && onChange(next as Value)}
      >
        {choices.map(choice => (
          <MenuRadioItem key={choice.value} value={choice.value}>
            {choice.label}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
    </MenuContent>
  </Menu>
)

interface PropertyVisibilityMenuProps {
  readonly property: PropertyDefinition
  readonly onChange: (visibility: PropertyVisibility) => void
}

/**
 * Puts the present visibility into the label as well, because the label hides the button's text
 * from screen readers.
 */
export const PropertyVisibilityMenu = ({ property, onChange }: PropertyVisibilityMenuProps) => {
  const { visibility } = property
  const label = translate("objectTypes.visibilityOf", { name: propertyLabel(property) })
  return (
    <ChoiceMenu
      label={labelled(label, visibilityLabel(visibility))}
      value={visibility}
      choices={visibilities.map(value => ({ value, label: visibilityLabel(value) }))}
      look="quiet"
      onChange={onChange}
    />
  )
}
