/** The settings of one property of a class: its name, kind, options and whether it is shown. */
import { Copy, Trash2 } from "lucide-react"
import type { ReactNode, SyntheticEvent } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { type ClassEdit, editClass } from "#data/undo/classSteps.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import {
  allowedKindChanges,
  changePropertyKind,
  deleteLabelOption,
  isEditableProperty,
  propertyNameIssue,
  renameProperty,
  setDefaultOption,
  setPropertyMultiple,
  setPropertyVisibility,
  setTargetClass,
} from "#model/objects/classEditing.ts"
import { classLabel, propertyKindLabel, propertyLabel } from "#model/objects/classLabels.ts"
import { classDefinition, noteClasses } from "#model/objects/classRegistry.ts"
import {
  isLabelProperty,
  isObjectProperty,
  kindInfo,
  type LabelProperty,
  type ObjectProperty,
  type PropertyDefinition,
  type PropertyKind,
} from "#model/objects/propertyKinds.ts"
import { kindChangeMigration, type PropertyMigration } from "#model/objects/propertyValues.ts"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { propertyIcon } from "../properties/propertyKindViews.tsx"
import { ChoiceMenu, PropertyVisibilityMenu } from "./ChoiceMenu.tsx"
import {
  type AskClassChange,
  affectedObjectCount,
  affectedText,
  type ClassChangeRequest,
  confirmDeleteProperty,
  duplicatePropertyAndSave,
  useConfirmClassChange,
  withNoBackupNote,
} from "./ConfirmClassChange.tsx"
import { OptionList } from "./OptionList.tsx"

/**
 * The hint appears as a tooltip on the label and is repeated as hidden text, since a title alone
 * isn't reliably read out by screen readers.
 */
interface SettingRowProps {
  readonly label: string
  readonly hint?: string
  readonly children: ReactNode
}

/** A setting with its label on the left and its control on the right. */
const SettingRow = ({ label, hint, children }: SettingRowProps) => (
  <div className="flex min-h-8 items-center justify-between gap-3">
    <span title={hint} className="text-muted-foreground">
      {label}
      {hint && <span className="sr-only">{labelled("", hint)}</span>}
    </span>
    {children}
  </div>
)

/**
 * Keeps the event from handlers further up, without preventDefault, so the browser still scrolls
 * the list itself.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation()

/**
 * For lists that float above a dialog. The dialog blocks scrolling outside of itself, and would
 * block it in them too.
 */
export const scrollsByItself = { onWheel: stop, onTouchMove: stop }

interface PropertyNameInputProps {
  readonly def: ClassDefinition
  readonly property: PropertyDefinition
  /** Selects the name at first, so that typing replaces it. */
  readonly select?: boolean
}

/**
 * Takes no more than the id from def, because the class is looked up again when the text is
 * committed; the props may be outdated by then. A commit returns false to refuse the text. The
 * message is chosen from the refused text alone: a blank one is reported as empty, anything else
 * as a duplicate.
 */
const PropertyNameInput = ({
  def: { id: classId },
  property: { id, name },
  select = false,
}: PropertyNameInputProps) => (
  <InlineTextField
    label={translate("objectTypes.propertyName")}
    value={name}
    allowEmpty
    keepRejectedDraft
    autoSelect={select}
    errorFor={refused =>
      translate(refused.trim() ? "objectTypes.nameDuplicate" : "objectTypes.nameEmpty")
    }
    onCommit={text => {
      // If the property was deleted meanwhile, there is nothing to save.
      const definition = classDefinition(classId)
      if (!definition?.properties.some(property => property.id === id)) return true
      // The property's own id goes along, unlike in the panel for new properties, where there is
      // no property yet that could be compared with itself.
      if (propertyNameIssue(definition, text, id)) return false
      // Not awaited: the field gets its answer from the checks above, not from the result of the
      // save.
      void editClass(classId, now => renameProperty(now, id, text))
      return true
    }}
    className="flex-1"
    inputClassName="field"
  />
)

/**
 * What the parts of the settings have in common. The type parameter lets the parts for labels and
 * objects demand a property of their kind, so they can read options or targetClassId without
 * checking again.
 */
interface PartProps<Property extends PropertyDefinition = PropertyDefinition> {
  readonly def: ClassDefinition
  readonly property: Property
  /**
   * Already bound to the class, so a part passes just the change.
   */
  readonly edit: (change: ClassEdit) => void
  readonly ask: AskClassChange
}

/**
 * A request as a part describes it, before it is known whether a question is needed. askIfAffected
 * adds the class id and turns body into text.
 */
interface LossyChange extends Omit<ClassChangeRequest, "classId" | "body" | "cleanup"> {
  /**
   * Required here, because the affected objects are counted with it.
   */
  readonly cleanup: PropertyMigration
  /**
   * A function, since the number becomes known in askIfAffected.
   */
  readonly body: (count: number) => string
}

/** Makes the change at once if no note loses a value, else asks first. */
const askIfAffected = (
  { def, edit, ask }: Pick<PartProps, "def" | "edit" | "ask">,
  { body, ...change }: LossyChange,
): void => {
  // Counts with the same cleanup that is handed to the dialog, so the number in the question
  // belongs to the change it describes. With 3 affected objects the user reads body(3) and has to
  // confirm; with 0 the edit is made directly and the cleanup is dropped, as there is nothing to
  // clean up.
  const count = affectedObjectCount(def, change.cleanup)
  if (count) ask({ ...change, classId: def.id, body: body(count) })
  else edit(change.edit)
}

/**
 * Used when allowedKindChanges offers something. A change that could be undone by choosing the old
 * kind again is made at once, others are confirmed first.
 */
const KindMenu = ({ def, property, edit, ask }: PartProps) => {
  // The current kind comes first, since the menu needs an entry for its present value and the
  // allowed changes are the alternatives to it.
  const kinds = [property.kind, ...allowedKindChanges(def, property)]
  const change = (kind: PropertyKind) => {
    const changeKind: ClassEdit = now => changePropertyKind(now, property.id, kind)
    // Looks from the new kind back to the old one. If the kinds reachable from the new one include
    // the present kind, no question is asked.
    const hasWayBack = kindInfo(kind).changeTo.includes(property.kind)
    if (hasWayBack) return edit(changeKind)
    // Unlike askIfAffected, this asks without counting, so the question also appears if no object
    // has a value. A migration of null is turned into undefined, the form in which the request
    // leaves out its cleanup.
    ask({
      title: translate("objectTypes.confirmToText", { name: propertyLabel(property) }),
      body: translate("objectTypes.toTextBody"),
      action: translate("objectTypes.changeToText"),
      classId: def.id,
      edit: changeKind,
      cleanup: kindChangeMigration(property, kind) ?? undefined,
      plain: true,
    })
  }
  return (
    <ChoiceMenu
      label={labelled(translate("objectTypes.kind"), propertyKindLabel(property))}
      value={property.kind}
      choices={kinds.map(kind => ({
        value: kind,
        label: propertyKindLabel({ ...property, kind }),
      }))}
      onChange={change}
    />
  )
}

interface MultipleSwitchProps {
  readonly label: string
  readonly single: string
  readonly several: string
  readonly isMultiple: boolean
  readonly onChange: (isMultiple: boolean) => void
}

/**
 * Translates between the boolean of the definition and the two string values of the segmented
 * control. Labels and objects share it with their own wording.
 */
const MultipleSwitch = ({ label, single, several, isMultiple, onChange }: MultipleSwitchProps) => (
  <SegmentedControl
    label={label}
    value={isMultiple ? "multiple" : "single"}
    options={[
      { value: "single", label: single },
      { value: "multiple", label: several },
    ]}
    onChange={value => onChange(value === "multiple")}
  />
)

/**
 * Going from one option to several loses nothing and is saved directly. The way back may cost
 * values, so it goes through askIfAffected.
 */
const LabelSelection = (props: PartProps<LabelProperty>) => {
  const { property, edit } = props
  const { id } = property
  return (
    <MultipleSwitch
      label={translate("objectTypes.selection")}
      single={translate("objectTypes.kindSingle")}
      several={translate("objectTypes.kindMulti")}
      isMultiple={property.multiple}
      onChange={isMultiple => {
        if (isMultiple) return edit(now => setPropertyMultiple(now, id, true))
        askIfAffected(props, {
          title: translate("objectTypes.confirmSingle", { name: propertyLabel(property) }),
          body: count => withNoBackupNote(translate("objectTypes.affectedSingle", { count })),
          action: translate("objectTypes.changeToSingle"),
          // The edit concerns the definition; what happens to existing values is described by the
          // cleanup next to it. Its order lists the option ids as they stand in the property, so
          // options a, b and c give a, b, c.
          edit: now => setPropertyMultiple(now, id, false),
          cleanup: {
            type: "single",
            propertyId: id,
            order: property.options.map(option => option.id),
          },
        })
      }}
    />
  )
}

/** Changes the kind of the property, or only shows it if it can't be changed. */
const KindControl = (props: PartProps) => {
  const { def, property } = props
  // The order of the checks matters: a property with allowed kind changes gets the menu, even if
  // it is a label. A label without such changes can still switch between one and several options.
  if (allowedKindChanges(def, property).length) return <KindMenu {...props} />
  if (isLabelProperty(property)) return <LabelSelection {...props} property={property} />
  // Asks for the label of the single form, because for objects the number is set in a row of its
  // own.
  return <span>{propertyKindLabel({ ...property, multiple: false })}</span>
}

/**
 * A fragment without a wrapper, so that icon and text become direct children of the menu entry and
 * the long name can be truncated there.
 */
const ClassName = ({ classId }: { readonly classId: string }) => (
  <>
    <ClassIcon classId={classId} className={`size-3.5 flex-none ${classIconColor(classId)}`} />
    <span className="truncate">{classLabel(classId)}</span>
  </>
)

/**
 * A new target class is saved without a question, while the change from several objects to one is
 * checked for affected notes first.
 */
const ObjectRows = (props: PartProps<ObjectProperty>) => {
  const { property, edit } = props
  const { id, targetClassId } = property
  // The present target is added to these in the choices, in case it isn't among them, or the menu
  // would have no entry for its value. The Set removes the duplicate in the usual case: with a and
  // b on offer, target b gives a, b and target c gives a, b, c.
  const targets = noteClasses()
  const targetLabel = translate("objectTypes.targetType")
  return (
    <>
      <SettingRow label={targetLabel} hint={translate("objectTypes.targetTypeHint")}>
        <ChoiceMenu
          data-target-class=""
          label={labelled(targetLabel, classLabel(targetClassId))}
          value={targetClassId}
          choices={[...new Set([...targets, targetClassId])].map(classId => ({
            value: classId,
            label: <ClassName classId={classId} />,
          }))}
          onChange={classId => edit(now => setTargetClass(now, id, classId))}
        />
      </SettingRow>
      <SettingRow label={translate("objectTypes.objectCount")}>
        <MultipleSwitch
          label={translate("objectTypes.objectCount")}
          single={translate("objectTypes.objectSingle")}
          several={translate("objectTypes.objectMultiple")}
          isMultiple={property.multiple}
          onChange={isMultiple => {
            // Allowing several objects keeps the existing ones, so there is nothing to ask.
            if (isMultiple) return edit(now => setPropertyMultiple(now, id, true))
            askIfAffected(props, {
              title: translate("objectTypes.confirmSingleObject", {
                name: propertyLabel(property),
              }),
              body: count =>
                withNoBackupNote(translate("objectTypes.affectedSingleObject", { count })),
              action: translate("objectTypes.changeToSingleObject"),
              // The cleanup for objects needs just the property id; there is no option list that
              // could give an order as with labels.
              edit: now => setPropertyMultiple(now, id, false),
              cleanup: { type: "singleObject", propertyId: id },
            })
          }}
        />
      </SettingRow>
    </>
  )
}

/**
 * The menu's value for the entry "none", since a choice needs a string. It also stands in when the
 * property has no default, and is turned into null before it reaches setDefaultOption.
 */
const noDefault = ""

/**
 * The list of options and the choice of the default read the same options array, so both offer the
 * same options in the same order.
 */
const OptionRows = (props: PartProps<LabelProperty>) => {
  const { def, property, edit } = props
  const { id, options, defaultOption = noDefault } = property
  // Handed to OptionList as its delete action. The name is used for the question alone; the option
  // is identified by its id in the edit and in the cleanup.
  const remove = (optionId: string, name: string) =>
    askIfAffected(props, {
      title: translate("objectTypes.confirmDeleteOption", { name }),
      body: affectedText,
      action: translate("objectTypes.delete"),
      edit: now => deleteLabelOption(now, id, optionId),
      cleanup: { type: "removeOption", propertyId: id, optionId },
    })
  return (
    <>
      <h4 className="mt-1 text-muted-foreground">{translate("objectTypes.options")}</h4>
      <OptionList def={def} property={property} onDelete={remove} />
      <SettingRow
        label={translate("objectTypes.defaultOption")}
        hint={translate("objectTypes.defaultOptionHint")}
      >
        <ChoiceMenu
          label={translate("objectTypes.defaultOption")}
          value={defaultOption}
          choices={[
            { value: noDefault, label: translate("labels.none") },
            ...options.map(option => ({ value: option.id, label: <LabelChip option={option} /> })),
          ]}
          onChange={optionId => edit(now => setDefaultOption(now, id, optionId || null))}
        />
      </SettingRow>
    </>
  )
}

/**
 * The rest props carry data attributes such as data-delete-property, which TypeScript accepts in
 * JSX without a declaration because of the hyphen. For a harmless button data-destructive is
 * undefined and thus left out, as false would be written to the page as "false" and still match a
 * selector for the attribute.
 */
const FootButton = ({
  isDestructive = false,
  onClick,
  children,
  ...data
}: {
  readonly isDestructive?: boolean
  readonly onClick: () => void
  readonly children: ReactNode
}) => (
  <button
    type="button"
    data-destructive={isDestructive ? "" : undefined}
    onClick={onClick}
    className="menu-row -mx-1.5 hover:bg-accent"
    {...data}
  >
    {children}
  </button>
)

interface PropertySettingsProps {
  readonly def: ClassDefinition
  readonly property: PropertyDefinition
  /** Whether to begin with the name, for a property that is new or to be renamed. */
  readonly naming?: boolean
  /**
   * Called after a duplication if there is no onSwitch, and passed on to confirmDeleteProperty for
   * the delete button.
   */
  readonly onClose: () => void
  /** Shows the settings of another property instead. */
  readonly onSwitch?: (propertyId: string) => void
}

/**
 * There is no draft and no save button: a control saves its change directly or after a question,
 * and the new state comes back through def and property. The parts get their access to the class
 * through edit and ask from here, so they share one dialog.
 */
export const PropertySettings = ({
  def,
  property,
  naming = false,
  onClose,
  onSwitch,
}: PropertySettingsProps) => {
  const { ask, dialog } = useConfirmClassChange()
  // The result isn't awaited. Changes are functions of the definition passed to them, so they
  // don't write back the possibly older def of this render.
  const edit = (change: ClassEdit) => void editClass(def.id, change)
  // Spread into the parts below. Those for labels and objects get property once more after the
  // spread, because the type checks narrow the variable property but not the field in this object.
  const props = { def, property, edit, ask }
  const Icon = propertyIcon(property)
  // The id of the copy is available at once, though the copy may reach def later. The owner of the
  // settings therefore decides how to show it; without onSwitch the settings close.
  const duplicate = () => {
    const copyId = duplicatePropertyAndSave(def, property)
    if (onSwitch) onSwitch(copyId)
    else onClose()
  }
  return (
    <div
      data-property-settings={property.id}
      className="grid max-h-[min(34rem,var(--radix-popover-content-available-height))] gap-1.5 overflow-y-auto p-3"
      {...scrollsByItself}
    >
      <div className="mb-1 flex items-start gap-2">
        <Icon aria-hidden className="mt-2 flex-none text-muted-foreground" />
        <PropertyNameInput key={property.id} def={def} property={property} select={naming} />
      </div>
      <SettingRow label={translate("objectTypes.kind")}>
        <KindControl {...props} />
      </SettingRow>
      {isObjectProperty(property) && <ObjectRows {...props} property={property} />}
      <SettingRow
        label={translate("objectTypes.visibility")}
        hint={translate("objectTypes.visibilityHint")}
      >
        <PropertyVisibilityMenu
          property={property}
          onChange={visibility => edit(now => setPropertyVisibility(now, property.id, visibility))}
        />
      </SettingRow>
      {isLabelProperty(property) && <OptionRows {...props} property={property} />}
      {isEditableProperty(def, property) && (
        <div className="mt-1 grid border-t border-border pt-1.5">
          <FootButton data-duplicate-property="" onClick={duplicate}>
            <Copy aria-hidden />
            {translate("objectTypes.duplicateProperty")}
          </FootButton>
          <FootButton
            isDestructive
            data-delete-property=""
            onClick={() => confirmDeleteProperty(def, property, ask, onClose)}
          >
            <Trash2 aria-hidden />
            {translate("objectTypes.deleteProperty")}
          </FootButton>
        </div>
      )}
      {dialog}
    </div>
  )
}
