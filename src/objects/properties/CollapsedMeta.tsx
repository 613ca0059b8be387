import type { ReactNode } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { classLabelWithUnit } from "#core/navigation/classLooks/classLabels.ts"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { dayOfNote } from "#core/navigation/notes/currentNote.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { linkedIdsOf } from "#model/objects/propertyValues.ts"
import { templateKeyOf } from "#model/objects/templateKeys.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { DayPeriodInline } from "./PeriodButtons.tsx"

const TagLinks = ({ ids }: { readonly ids: readonly string[] }): ReactNode => {
  const objects = useOutlineStore(state => state.objects)
  const tags = ids.flatMap(id => {
    const tag = objects.get(id)
    return tag && isLive(tag) ? [tag] : []
  })
  return tags.map(({ id, title }) => (
    <ObjectLink
      key={id}
      objectId={id}
      className="text-type-tag-text underline-offset-4 hover:underline"
    >
      <span className="opacity-55">#</span>
      {title}
    </ObjectLink>
  ))
}

/** What an object is, in one quiet line under its title. */
export const CollapsedMeta = ({ object }: { readonly object: ObjectRecord }) => {
  const language = useLanguage()
  const { objectClassId: classId, properties } = object
  const day = dayOfNote(object)
  const aliases = aliasesOf(object)
  return (
    <div
      data-meta=""
      data-collapsed=""
      className="flex flex-wrap items-center gap-x-3.5 gap-y-1 text-compact text-muted-foreground"
    >
      {day ? (
        <DayPeriodInline date={day} />
      ) : (
        <span className="inline-flex items-center gap-1.5">
          <ClassIcon
            classId={classId}
            className={classNames("size-3.5", classIconColor(classId))}
          />
          {classLabelWithUnit(templateKeyOf(classId, properties), language)}
        </span>
      )}
      {aliases.length > 0 && (
        <span>
          {translate("objectHeader.alsoKnownAs", {
            names: aliases.join(language === "en" ? ", " : "、"),
          })}
        </span>
      )}
      <TagLinks ids={linkedIdsOf(properties, { id: "tags" })} />
    </div>
  )
}
