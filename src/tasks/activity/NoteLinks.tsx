import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"

interface NoteLinksProps {
  readonly objects: readonly ObjectRecord[]
  /** Arranges the links in columns or in lines. */
  readonly className: string
  /** Makes the rows as low as text, for a list beside more important things. */
  readonly dense?: boolean
}

/** Links to notes, each with its icon and title. */
export const NoteLinks = ({ objects, className, dense }: NoteLinksProps) => (
  <div className={className}>
    {objects.map(object => (
      <ObjectLink
        key={object.id}
        objectId={object.id}
        title={object.title}
        className={classNames(
          "flex min-w-0 items-center rounded-md hover:bg-foreground/4 touch:h-11",
          dense ? "h-5.5 gap-1.5 px-1.5 text-compact" : "h-8.5 gap-2.5 px-2.5",
        )}
      >
        <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
        <span className="truncate">{object.title}</span>
      </ObjectLink>
    ))}
  </div>
)
