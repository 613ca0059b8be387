/** One type of notes, in the settings: its looks, properties and templates, and its end. */
import type { ComponentType, ReactNode } from "react"
import { focusSettingsClass, settingsDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import { editClass, renameClass } from "#data/objects/classes.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classLabel, classLabelWithUnit } from "#model/objects/classLabels.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { templateKeysOf } from "#model/objects/templateKeys.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { InlineTextField } from "../fields/InlineTextField.tsx"
import { Templates } from "../templates/Templates.tsx"
import { DeleteType } from "./DeleteType.tsx"
import { TypeIconMenu } from "./TypeIconMenu.tsx"
import { TypeProperties } from "./TypeProperties.tsx"
import { isTypeNameTaken } from "./typeNames.ts"

interface SectionProps {
  readonly title: string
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

const NameAndDescription = ({ def }: { readonly def: ClassDefinition }) => {
  const isNaming = useStateStore(settingsDialogStore, ({ naming }) => naming)
  return (
    <div className="grid min-w-0 flex-1 gap-1">
      <InlineTextField
        label={translate("objectTypes.typeName")}
        value={classLabel(def.id)}
        autoSelect={isNaming}
        errorFor={() => translate("objectTypes.classNameDuplicate")}
        onCommit={name => {
          if (isTypeNameTaken(name, def.id)) return false
          void renameClass(def, name)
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
          void editClass(def.id, now => ({ ...now, description: text.trim() }))
          return true
        }}
        inputClassName="field-plain -ms-1.5"
      />
    </div>
  )
}

interface ClassSettingsProps {
  readonly def: ClassDefinition
  /** Chooses how notes of the type are laid out. */
  readonly LayoutDefaultSetting: ComponentType<{ readonly classId: string }>
}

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

/** What is typed for one type is never written into the next. */
export const ClassSettings = (props: ClassSettingsProps) => {
  useLanguage()
  return <ClassScreen key={props.def.id} {...props} />
}
