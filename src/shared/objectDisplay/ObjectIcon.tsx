import type { LucideProps } from "lucide-react"
import type { HTMLAttributes } from "react"
import { ClassIcon } from "#core/navigation/classLooks/classAppearance.tsx"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"

interface ObjectIconProps extends Omit<LucideProps, "ref"> {
  readonly object?: ObjectRecord | undefined
  /** The class to show when there is no object yet. */
  readonly classId?: string
}

/** The emoji that the user gave the object, else the icon of its class. */
export const ObjectIcon = ({ object, classId = "", className, ...rest }: ObjectIconProps) => {
  const emoji = object && readIcon(object)
  if (!emoji) {
    return (
      <ClassIcon
        classId={object?.objectClassId ?? classId}
        className={classNames(className)}
        {...rest}
      />
    )
  }
  return (
    <span
      aria-hidden
      className={classNames(
        "inline-grid size-4 flex-none place-items-center overflow-hidden text-sm leading-4",
        className,
      )}
      {...(rest as HTMLAttributes<HTMLSpanElement>)}
    >
      {emoji}
    </span>
  )
}
