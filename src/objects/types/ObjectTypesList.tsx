/** The list of all types of notes in the settings: built-in ones and the user's own. */
import { Plus } from "lucide-react"
import type { ReactNode } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { focusSettingsClass } from "#core/navigation/dialogs/dialogStores.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { createClass } from "#data/undo/classSteps.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { settingsClasses } from "#model/objects/builtinClasses.ts"
import { classLabel, freeTypeName } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"

/**
 * The add button uses these classes too, so it lines up with the cards. A grid item is not
 * narrower than its content by default; min-w-0 lifts that limit, and without it a long type name
 * would widen the column instead of being cut off by truncate.
 */
const cardClass =
  "flex min-h-11 min-w-0 items-center gap-2.5 rounded-lg px-3 text-start transition-colors hover:bg-accent"

const TypeCard = ({ classId }: { readonly classId: string }) => (
  <button
    type="button"
    data-class-card={classId}
    onClick={() => focusSettingsClass(classId)}
    className={`${cardClass} bg-meta shadow-selected`}
  >
    <ClassIcon classId={classId} className={`flex-none ${classIconColor(classId)}`} />
    <span className="truncate">{classLabel(classId)}</span>
  </button>
)

interface TypeGroupProps {
  readonly title: string
  readonly hint: string
  readonly children: ReactNode
}

/**
 * As many columns of at least 9rem as fit: with gaps of 0.5rem, a width of 40rem holds four
 * (37.5rem), as five would need 47rem. Empty columns keep their width, so a lone add button does
 * not stretch across the row.
 */
const TypeGroup = ({ title, hint, children }: TypeGroupProps) => (
  <section className="mt-6">
    <h3 className="font-medium">{title}</h3>
    <p className="mt-0.5 mb-2.5 text-compact text-muted-foreground">{hint}</p>
    <div className="grid grid-cols-[repeat(auto-fill,minmax(9rem,1fr))] gap-2">{children}</div>
  </section>
)

const addType = async () => {
  const made = await createClass(freeTypeName(translate("objectTypes.newTypeName")))
  // Without a new type the focus stays where it is. Unlike a click on a card, this call passes two
  // more arguments after the id.
  if (made) focusSettingsClass(made.id, null, true)
}

export const ObjectTypesList = () => {
  // The results of both hooks are dropped. They are here to draw the list again when the language
  // or the stored types change, since translate and customClassIds are plain calls made while
  // rendering.
  useLanguage()
  useStoredClasses()
  return (
    <div data-object-types="">
      <h2 className="text-lg/6 font-semibold">{translate("objectTypes.title")}</h2>
      <p className="mt-0.5 text-compact text-muted-foreground">{translate("objectTypes.intro")}</p>
      <TypeGroup
        title={translate("objectTypes.official")}
        hint={translate("objectTypes.officialHint")}
      >
        {settingsClasses.map(classId => (
          <TypeCard key={classId} classId={classId} />
        ))}
      </TypeGroup>
      <TypeGroup title={translate("objectTypes.custom")} hint={translate("objectTypes.customHint")}>
        {customClassIds().map(classId => (
          <TypeCard key={classId} classId={classId} />
        ))}
        <button
          type="button"
          onClick={() => void addType()}
          className={`${cardClass} border border-dashed border-control/60 text-muted-foreground`}
        >
          <Plus aria-hidden className="flex-none" />
          {translate("objectTypes.newType")}
        </button>
      </TypeGroup>
    </div>
  )
}
