/** Edits the options of a label property: their order, colours and names. */
import { X } from "lucide-react"
import { useRef, useState } from "react"
import {
  nextOptionColor,
  type PaletteColorName,
  paletteColors,
} from "#core/navigation/classLooks/classAppearance.tsx"
import { editClass } from "#data/undo/classSteps.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import {
  addOption,
  moveOption,
  optionNameTaken,
  updateOption,
} from "#model/objects/classEditing.ts"
import { optionLabel } from "#model/objects/classLabels.ts"
import type { LabelProperty, PropertyOption } from "#model/objects/propertyKinds.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { onDemandClass, useRowMoves } from "./useRowMoves.tsx"

interface ColorGridProps {
  /**
   * The tick follows this value and not the click, so it moves once the option itself has changed.
   */
  readonly value: string | undefined
  readonly onPick: (color: PaletteColorName) => void
  /**
   * The place for the number of columns, such as `grid-cols-6`.
   */
  readonly className?: string
}

/** The colours of the palette, to pick one from. */
export const ColorGrid = ({ value, onPick, className }: ColorGridProps) => (
  <div className={classNames("grid justify-items-center gap-1", className)}>
    {paletteColors.map(color => (
      <button
        key={color}
        type="button"
        aria-label={color}
        aria-pressed={color === value}
        onClick={() => onPick(color)}
        style={{ background: `var(--color-${color}-500)` }}
        className="grid size-6 place-items-center rounded-full text-xs/none font-bold text-white aria-pressed:outline-2 aria-pressed:outline-offset-2 aria-pressed:outline-foreground touch:size-9"
      >
        {color === value && "✓"}
      </button>
    ))}
  </div>
)

interface OptionColorProps {
  readonly option: PropertyOption
  /**
   * The name as shown in the row, used to tell the colour buttons apart by their labels.
   */
  readonly name: string
  readonly onPick: (color: string) => void
}

/**
 * The popover is controlled, because a click on a colour has to close it from the code.
 */
const OptionColor = ({ option, name, onPick }: OptionColorProps) => {
  const [isOpen, setOpen] = useState(false)
  const label = translate("objectTypes.colorOf", { name })
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        aria-label={label}
        className="grid size-6 flex-none place-items-center rounded-sm hover:bg-accent touch:size-11"
      >
        <span
          className="size-3.5 rounded-full"
          style={{ background: `var(--color-${option.color}-500)` }}
        />
      </PopoverTrigger>
      <PopoverContent label={label} className="w-auto p-2.5">
        <ColorGrid
          value={option.color}
          className="grid-cols-6"
          onPick={color => {
            // Passed on before closing. The popover doesn't wait for the change to be saved.
            onPick(color)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

interface NewOptionProps {
  readonly classId: string
  readonly property: LabelProperty
}

/**
 * The field empties as soon as an option is sent off, so that the next one can be typed while the
 * first is being saved. It takes the focus by itself only when the property has no options yet.
 */
const NewOption = ({ classId, property }: NewOptionProps) => {
  const [text, setText] = useState("")
  const [isTaken, setTaken] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  // The key holds both ids, so that the fields of two properties don't share their text.
  useKeptText(field, `option ${classId} ${property.id}`)
  const add = async () => {
    const name = text.trim()
    // Blank text is ignored without a message.
    if (!name) return
    // The typed text stays, so that it can be corrected.
    if (optionNameTaken(property, name)) return setTaken(true)
    setText("")
    // Made outside the edit, so the option keeps one id and colour however the edit is applied.
    // The colour is chosen by the options as they were last drawn.
    const option = { id: crypto.randomUUID(), name, color: nextOptionColor(property) }
    // The edit works on the definition it is handed, not on the one that was drawn.
    const isSaved = await editClass(classId, now => addOption(now, property.id, option))
    // Brings the name back after a failed save, unless something new has been typed meanwhile. If
    // "Red" fails while the field holds "Blu", "Blu" stays.
    if (!isSaved) setText(typed => typed || name)
  }
  return (
    <>
      <TextInput
        ref={field}
        autoFocus={!property.options.length}
        aria-label={translate("objectTypes.newOption")}
        aria-invalid={isTaken || undefined}
        placeholder={translate("objectTypes.newOptionPlaceholder")}
        enterKeyHint="done"
        value={text}
        onChange={event => {
          setText(event.target.value)
          // The message belongs to the text that was refused, so any change of it takes the
          // message away.
          setTaken(false)
        }}
        onKeyDown={event => {
          // While an input method is composing, Enter accepts its suggestion and must not add the
          // option.
          if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return
          event.preventDefault()
          void add()
        }}
        className="mt-1"
      />
      {isTaken && (
        <p role="alert" className="text-xs text-destructive">
          {translate("objectTypes.optionDuplicate")}
        </p>
      )}
    </>
  )
}

interface OptionListProps {
  readonly def: ClassDefinition
  readonly property: LabelProperty
  /**
   * The list doesn't delete anything itself. It passes on the id and the shown name and leaves the
   * rest to the caller.
   */
  readonly onDelete: (optionId: string, optionName: string) => void
}

/**
 * Each change is saved at once through `editClass`, and the rows are drawn from `property`. There
 * is no draft of the options here, so a change shows when the new property comes in.
 */
export const OptionList = ({ def: { id: classId }, property, onDelete }: OptionListProps) => {
  const { id: propertyId, options } = property
  // Gets the ids in the order in which the rows are drawn, and reports a move as an id with its
  // new index.
  const moves = useRowMoves(
    options.map(({ id }) => id),
    (id, index) => void editClass(classId, now => moveOption(now, propertyId, id, index)),
  )
  // The patch names only what changes, so a new colour leaves the name alone.
  const update = (id: string, patch: Partial<PropertyOption>) =>
    void editClass(classId, now => updateOption(now, propertyId, id, patch))
  return (
    <div ref={moves.list} data-option-list="" className="grid gap-0.5">
      {options.map(option => {
        // Rows are keyed by id, so that a row keeps its state when its option is renamed or moved.
        const { id } = option
        const name = optionLabel(option)
        return (
          <div key={id} data-option-row={name} {...moves.rowProps(id)}>
            {moves.grip(id)}
            <OptionColor option={option} name={name} onPick={color => update(id, { color })} />
            <InlineTextField
              label={translate("objectTypes.optionName", { name })}
              value={name}
              errorFor={() => translate("objectTypes.optionDuplicate")}
              onCommit={text => {
                // The option's own id is passed along, so that its present name doesn't count as
                // taken. False refuses the text.
                if (optionNameTaken(property, text, id)) return false
                update(id, { name: text })
                // Says that the name was accepted, not that it was saved, since the edit is still
                // running.
                return true
              }}
              className="flex-1"
              inputClassName="field-plain"
            />
            <span className={onDemandClass}>
              {moves.moveButtons(id, name)}
              <IconButton
                size="sm"
                label={translate("objectTypes.deleteOption", { name })}
                className="touch:w-8!"
                onClick={() => onDelete(id, name)}
              >
                <X aria-hidden className="size-3.5" />
              </IconButton>
            </span>
          </div>
        )
      })}
      <NewOption classId={classId} property={property} />
    </div>
  )
}
