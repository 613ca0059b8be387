/** Adds a property: first its name and kind, then its options or its target. */
import { useRef, useState } from "react"
import { editClass } from "#data/undo/classSteps.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import {
  addableBuiltinProperties,
  addBuiltinProperty,
  addProperty,
  propertyNameIssue,
  uniquePropertyName,
} from "#model/objects/classEditing.ts"
import { classLabel, propertyKindLabel, propertyLabel } from "#model/objects/classLabels.ts"
import {
  customKinds,
  isLabelProperty,
  isObjectProperty,
  kindInfo,
  type PropertyDefinition,
  type PropertyKind,
} from "#model/objects/propertyKinds.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { propertyIcon } from "../properties/propertyKindViews.tsx"
import { PropertySettings, scrollsByItself } from "./PropertySettings.tsx"

/**
 * Dresses up a kind as a property definition, so that propertyIcon, propertyKindLabel and the type
 * checks can be used on it before a property exists. The id serves as React key and data-kind and
 * isn't the id of the later property, which add creates. The variant for several options is called
 * "multi", so the ids stay distinct as long as one kind at most has that variant.
 */
const kindRow = (kind: PropertyKind, multiple = false): PropertyDefinition => ({
  id: multiple ? "multi" : kind,
  kind,
  multiple,
  name: "",
  visibility: "always",
})

/**
 * The kinds to choose from. A label with one option and one with several are offered as two kinds.
 */
const addableKinds = customKinds.flatMap(kind =>
  kindInfo(kind).value === "options" ? [kindRow(kind), kindRow(kind, true)] : [kindRow(kind)],
)

const buttonClass = "menu-row w-full hover:bg-accent"

const Caption = ({ children }: { readonly children: string }) => (
  <h4 className="menu-caption px-0 first:pt-0">{children}</h4>
)

interface AddPropertyPanelProps {
  readonly def: ClassDefinition
  /**
   * Called with the id of the new property, or with null for one of the ready-made ones.
   * `hasMoreSettings`: its options or target still have to be chosen.
   */
  readonly onAdded: (id: string | null, hasMoreSettings: boolean) => void
}

/** The first step, with a field for the name and the list of kinds. */
const AddPropertyPanel = ({ def, onAdded }: AddPropertyPanelProps) => {
  const [text, setText] = useState("")
  // Set when a taken name is submitted, by Enter or by choosing a kind, and not while typing. The
  // next change of the text clears it.
  const [isTaken, setTaken] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  // Wraps the grid of kinds, so that Enter in the name field can find the first button in it.
  const kinds = useRef<HTMLDivElement>(null)
  // The key contains the class id, which keeps the text for one class apart from that for another.
  // forgetText runs after a successful save, so a failed one doesn't discard the name.
  const forgetText = useKeptText(field, `property ${def.id}`)
  /**
   * Set while a property is being added, or the second click of a double click would find its name
   * taken.
   */
  const isAdding = useRef(false)
  // Spaces around the name don't count: " Size " is checked and saved as "Size", and a text of
  // spaces is treated like no name.
  const typed = text.trim()
  // No name is fine, since add then makes one up from the label of the kind. A typed name is
  // checked against the definition of the current render.
  const isFree = () => !typed || !propertyNameIssue(def, typed)
  // Saves a property of the chosen kind and reports its id. Both the check for a running save and
  // the check of the name come before the flag is set, so a refused name doesn't leave the panel
  // locked.
  const add = async (row: PropertyDefinition) => {
    // A ref, because a second click may arrive before the next render and would still see the old
    // value of a state.
    if (isAdding.current) return
    const { kind, multiple } = row
    if (!isFree()) return setTaken(true)
    // Created outside the edit, because onAdded needs the same id after the save.
    const id = crypto.randomUUID()
    isAdding.current = true
    // The made-up name is derived from now and not from def, so that it is unique in the
    // definition that is really being changed.
    const isSaved = await editClass(def.id, now => {
      const name = typed || uniquePropertyName(now, propertyKindLabel(row))
      return addProperty(now, id, kind, name, multiple)
    })
    // Reset before the result is looked at, so that another try is possible after a failed save.
    isAdding.current = false
    // The panel stays open with the typed name in place.
    if (!isSaved) return
    forgetText()
    // Judged by the row and not by the saved property, which def in this closure doesn't contain
    // yet.
    onAdded(id, isLabelProperty(row) || isObjectProperty(row))
  }
  // Ready-made properties bring their own name, so the text in the field plays no part. The null
  // makes PropertyPanel close instead of looking for settings to show.
  const addReadyMade = async (id: string) => {
    await editClass(def.id, now => addBuiltinProperty(now, id))
    onAdded(null, false)
  }
  // When there is none left to add, the section below disappears together with its caption.
  const readyMade = addableBuiltinProperties(def)
  return (
    <div
      data-add-property=""
      className="max-h-[min(34rem,var(--radix-popover-content-available-height))] overflow-y-auto p-3"
      {...scrollsByItself}
    >
      <Caption>{translate("objectTypes.newPropertyOn", { name: classLabel(def.id) })}</Caption>
      <TextInput
        ref={field}
        autoFocus
        aria-label={translate("objectTypes.propertyName")}
        aria-invalid={isTaken || undefined}
        placeholder={translate("objectTypes.propertyNamePlaceholder")}
        value={text}
        onChange={event => {
          setText(event.target.value)
          // The message was about the previous text.
          setTaken(false)
        }}
        onKeyDown={event => {
          // While an input method is composing, Enter confirms the composed characters and must
          // not move the focus.
          if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return
          // Otherwise the same key would press the button that gets the focus.
          event.preventDefault()
          // Enter doesn't add anything yet; it leads to the first kind, where a second Enter
          // chooses it. An empty name may pass too, a taken one keeps the focus in the field and
          // shows the message.
          if (isFree()) kinds.current?.querySelector("button")?.focus()
          else setTaken(true)
        }}
      />
      {isTaken && (
        <p role="alert" className="mt-1 text-xs text-destructive">
          {translate("objectTypes.nameDuplicate")}
        </p>
      )}
      <div className="mt-2">
        <Caption>{translate("objectTypes.kind")}</Caption>
      </div>
      <div ref={kinds} className="-mx-1.5 grid grid-cols-2">
        {addableKinds.map(row => {
          const Icon = propertyIcon(row)
          return (
            <button
              key={row.id}
              type="button"
              data-kind={row.id}
              onClick={() => void add(row)}
              className={buttonClass}
            >
              <Icon aria-hidden />
              <span className="truncate">{propertyKindLabel(row)}</span>
            </button>
          )
        })}
      </div>
      {readyMade.length > 0 && (
        <div className="mt-2 border-t border-border pt-2">
          <Caption>{translate("objectTypes.officialProperties")}</Caption>
          <div className="-mx-1.5">
            {readyMade.map(property => {
              const Icon = propertyIcon(property)
              return (
                <button
                  key={property.id}
                  type="button"
                  data-official-property={property.id}
                  onClick={() => void addReadyMade(property.id)}
                  className={buttonClass}
                >
                  <Icon aria-hidden />
                  {propertyLabel(property)}
                </button>
              )
            })}
          </div>
        </div>
      )}
    </div>
  )
}

interface PropertyPanelProps {
  readonly def: ClassDefinition
  /** The property that is being set up; undefined until one was added. */
  readonly property: PropertyDefinition | undefined
  /**
   * Called with the id of a new property that needs more settings, and also with the id of a copy
   * when the settings duplicate their property.
   */
  readonly choose: (propertyId: string) => void
  readonly close: () => void
}

/**
 * Holds no state about the step: the parent moves from the first step to the second by passing a
 * property. The key gives another property fresh settings instead of reusing the state of the
 * previous one.
 */
export const PropertyPanel = ({ def, property, choose, close }: PropertyPanelProps) =>
  property ? (
    <PropertySettings
      key={property.id}
      def={def}
      property={property}
      onClose={close}
      onSwitch={choose}
    />
  ) : (
    <AddPropertyPanel
      def={def}
      onAdded={(id, hasMoreSettings) => {
        // A new label or object property goes on to its options or target. Other kinds are
        // complete after the first step, and ready-made ones arrive here with null.
        if (id && hasMoreSettings) choose(id)
        else close()
      }}
    />
  )
