import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"

interface NoteLinksProps {
  readonly objects: readonly ObjectRecord[]
  /** Says how many columns there are. */
  readonly className: string
}

/** Notes by icon and title, in columns. */
export const NoteLinks = ({ objects, className }: NoteLinksProps) => (
  <div className={classNames("grid gap-x-2", className)}>
    {objects.map(object => (
      <ObjectLink
        key={object.id}
        objectId={object.id}
        title={object.title}
        className="flex h-8.5 min-w-0 items-center gap-2.5 rounded-md px-2.5 hover:bg-foreground/4 touch:h-11"
      >
        <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
        <span className="truncate">{object.title}</span>
      </ObjectLink>
    ))}
  </div>
)
