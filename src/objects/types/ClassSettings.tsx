/** The settings of one type of notes: its icon, properties, templates, and deleting it. */
import { type ComponentType, type ReactNode, useState } from "react"
import {
  ClassIcon,
  classIconChoices,
  classIconColor,
  classIconName,
  classIcons,
} from "#core/navigation/classLooks/classAppearance.tsx"
import { focusSettingsClass, settingsDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import { editClass, removeClass, renameClass } from "#data/undo/classSteps.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classLabel, classLabelWithUnit, isTypeNameTaken } from "#model/objects/classLabels.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { templateKeysOf } from "#model/objects/templateKeys.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { databasesUsingClass } from "#model/views/viewDefinitions.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { ColorGrid } from "../classEditor/OptionList.tsx"
import { Templates } from "../templates/Templates.tsx"
import { TypeProperties } from "./TypeProperties.tsx"

/**
 * Shared by the plain icon and the menu button, so the header has the same layout for built-in
 * types and the user's own.
 */
const boxClass = "grid size-11 flex-none place-items-center rounded-lg bg-meta shadow-selected"

/** The icon of a type. For the user's own types it has a menu to change icon and colour. */
const TypeIconMenu = ({ def }: { readonly def: ClassDefinition }) => {
  const { id, custom } = def
  // Used for the large icon and for the choices in the grid, so the choices appear in the present
  // colour of the type.
  const iconColor = classIconColor(id)
  const icon = <ClassIcon classId={id} className={`size-5 ${iconColor}`} />
  // Built-in types get the bare icon, with no button around it.
  if (!custom) return <span className={boxClass}>{icon}</span>
  const label = translate("objectTypes.iconAndColor")
  // Merges the picked icon or colour into the definition as it is when the edit runs, not as it
  // was when this was rendered. Picking a colour thus keeps an icon that was picked just before.
  // The popover isn't closed here, so both can be tried in turn.
  const set = (look: Pick<ClassDefinition, "icon"> | Pick<ClassDefinition, "color">) =>
    void editClass(id, now => ({ ...now, ...look }))
  return (
    <Popover>
      <HintTooltip label={label}>
        <PopoverTrigger aria-label={label} className={`${boxClass} hover:bg-accent`}>
          {icon}
        </PopoverTrigger>
      </HintTooltip>
      <PopoverContent label={label} className="w-auto">
        <h4 className="menu-caption px-0 pt-0">{translate("objectTypes.icon")}</h4>
        <div data-class-icons="" className="grid grid-cols-8 gap-0.5">
          {classIconChoices.map(name => {
            // JSX needs a capitalized variable to render a component that is looked up by name.
            const Icon = classIcons[name]
            return (
              <button
                key={name}
                type="button"
                aria-label={name}
                aria-pressed={name === classIconName(id)}
                onClick={() => set({ icon: name })}
                className={classNames(
                  "grid size-8 place-items-center rounded-sm hover:bg-accent aria-pressed:bg-accent aria-pressed:shadow-selected",
                  iconColor,
                )}
              >
                <Icon aria-hidden />
              </button>
            )
          })}
        </div>
        <h4 className="menu-caption px-0 pt-3">{translate("objectTypes.color")}</h4>
        <ColorGrid value={def.color} className="grid-cols-9" onPick={color => set({ color })} />
      </PopoverContent>
    </Popover>
  )
}

/** Includes notes in the trash, since they may be restored. */
const countNotes = ({ objects }: OutlineState, classId: string): number => {
  // Goes by the class id alone and doesn't ask whether a note is live: two live notes and one in
  // the trash give 3, and the type can't be deleted.
  let count = 0
  for (const object of objects.values()) if (object.objectClassId === classId) count++
  return count
}

/** Deletes the type, which is only possible while nothing uses it. */
const DeleteType = ({ classId }: { readonly classId: string }) => {
  const [isAsking, setAsking] = useState(false)
  // The selector returns a number instead of the notes, so an edit inside a note leaves the result
  // equal.
  const count = useOutlineStore(state => countNotes(state, classId))
  // Databases are checked apart from the notes, since one can refer to a type that has no notes.
  // Reducing the list to a boolean makes the result depend on whether there is such a database,
  // not on which.
  const isInDatabase = useOutlineStore(
    ({ objects }) => databasesUsingClass(classId, objects.values()).length > 0,
  )
  // A database takes precedence over notes. With one database and 3 notes the hint names the
  // database, and once that is gone it gives the count of 3. The button is disabled under the same
  // two conditions, so the general hint appears exactly when deleting is possible.
  const hint = isInDatabase
    ? translate("errors.classUsedByDatabase")
    : count > 0
      ? translate("objectTypes.deleteTypeBlocked", { count })
      : translate("objectTypes.deleteTypeHint")
  return (
    <>
      <p className="mb-2.5 text-compact text-muted-foreground">{hint}</p>
      <Button
        look="outline"
        className="text-destructive"
        disabled={isInDatabase || count > 0}
        onClick={() => setAsking(true)}
      >
        {translate("objectTypes.deleteType")}
      </Button>
      <AlertDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate("objectTypes.confirmDeleteType", { name: classLabel(classId) })}
        description={translate("objectTypes.confirmDeleteTypeBody")}
      >
        <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
        <AlertDialogAction
          look="destructive"
          onClick={() => {
            // Leaves the settings of this type first, the same way the breadcrumb does, so that
            // they aren't still in focus when the type is removed.
            focusSettingsClass(null)
            void removeClass(classId)
          }}
        >
          {translate("objectTypes.delete")}
        </AlertDialogAction>
      </AlertDialog>
    </>
  )
}

interface SectionProps {
  readonly title: string
  /**
   * Undefined is allowed explicitly, because ClassScreen passes it for the properties of built-in
   * types. The paragraph is then left out.
   */
  readonly hint?: string | undefined
  readonly children: ReactNode
}

const Section = ({ title, hint, children }: SectionProps) => (
  <section className="mt-7">
    <h3 className="font-medium">{title}</h3>
    {hint && <p className="text-compact text-muted-foreground">{hint}</p>}
    <div className="mt-2">{children}</div>
  </section>
)

/**
 * The way back to the list of types: setting the focused class to null leaves this one. The last
 * part is plain text, since it names the current place.
 */
const TypeBreadcrumb = ({ def }: { readonly def: ClassDefinition }) => (
  <nav
    aria-label={translate("objectTypes.path")}
    data-settings-crumbs=""
    className="flex min-w-0 gap-1.5 text-muted-foreground"
  >
    <button
      type="button"
      className="flex-none underline-offset-4 hover:text-foreground hover:underline"
      onClick={() => focusSettingsClass(null)}
    >
      {translate("objectTypes.title")}
    </button>
    <span aria-hidden>/</span>
    <span className="truncate">{classLabel(def.id)}</span>
  </nav>
)

/**
 * Name and description of one of the user's own types. Both fields save through onCommit, whose
 * result says whether the text was accepted. The name can be refused as a duplicate, while any
 * description is accepted, even an empty one.
 */
const NameAndDescription = ({ def }: { readonly def: ClassDefinition }) => {
  // Set in the dialog's store while a type is being named. The name is then selected, so that
  // typing replaces it.
  const isNaming = useStateStore(settingsDialogStore, ({ naming }) => naming)
  return (
    <div className="grid min-w-0 flex-1 gap-1">
      <InlineTextField
        label={translate("objectTypes.typeName")}
        value={classLabel(def.id)}
        autoSelect={isNaming}
        errorFor={() => translate("objectTypes.classNameDuplicate")}
        onCommit={name => {
          // Has to come before renameClass, so that a refused name is never saved. The id goes
          // along so that the check can tell this type from the others. This is the one reason for
          // refusing here, which is why errorFor can return a fixed text.
          if (isTypeNameTaken(name, def.id)) return false
          void renameClass(def.id, name)
          return true
        }}
        inputClassName="field-plain -ms-1.5 h-8! text-base/6 font-semibold"
      />
      <InlineTextField
        label={translate("objectTypes.typeDescription")}
        placeholder={translate("objectTypes.typeDescriptionPlaceholder")}
        value={def.description}
        allowEmpty
        wrap
        onCommit={text => {
          // Only the description is replaced, and the rest comes from the definition at the time
          // of the edit. Text made of spaces alone is saved as an empty description.
          void editClass(def.id, now => ({ ...now, description: text.trim() }))
          return true
        }}
        inputClassName="field-plain -ms-1.5"
      />
    </div>
  )
}

interface ClassSettingsProps {
  /**
   * Decides most of the screen: its `custom` flag gives the type an icon menu, editable texts and
   * the section for deleting.
   */
  readonly def: ClassDefinition
  /** The control for the layout of notes of this type. */
  readonly LayoutDefaultSetting: ComponentType<{ readonly classId: string }>
}

/**
 * Puts the sections together. Built-in types show their name as a heading and can't be deleted
 * here, but their layout, properties and templates appear as well. Templates are left out for
 * types without notes. One type can have several template keys, such as one for each kind of
 * period. A key equal to the type's id needs no title, since the screen already names the type,
 * while other keys get a label with their unit.
 */
const ClassScreen = ({ def, LayoutDefaultSetting }: ClassSettingsProps) => {
  const { id, custom } = def
  return (
    <div data-class-settings={id}>
      <TypeBreadcrumb def={def} />
      <div className="mt-4 flex items-start gap-3.5">
        <TypeIconMenu def={def} />
        {custom ? (
          <NameAndDescription def={def} />
        ) : (
          <h2 className="self-center text-lg/6 font-semibold">{classLabel(id)}</h2>
        )}
      </div>
      <Section title={translate("noteLayout.menu")} hint={translate("noteLayout.typeHint")}>
        <LayoutDefaultSetting classId={id} />
      </Section>
      <Section
        title={translate("objectTypes.properties")}
        hint={custom ? translate("objectTypes.propertiesHint") : undefined}
      >
        <TypeProperties def={def} />
      </Section>
      {hasNotes(id) && (
        <div className="mt-7 grid gap-6">
          {templateKeysOf(id).map(key => (
            <Templates
              key={key}
              templateKey={key}
              {...(key !== id && { title: classLabelWithUnit(key) })}
            />
          ))}
        </div>
      )}
      {custom && (
        <Section title={translate("objectTypes.deleteType")}>
          <DeleteType classId={id} />
        </Section>
      )}
    </div>
  )
}

/** The key resets the fields, so that a text typed for one type is never saved for another. */
export const ClassSettings = (props: ClassSettingsProps) => {
  useLanguage()
  // The key has to be set here, from outside, because a component can't reset itself. Going from
  // one type to another unmounts the whole screen, which also drops an open question about
  // deleting.
  return <ClassScreen key={props.def.id} {...props} />
}
