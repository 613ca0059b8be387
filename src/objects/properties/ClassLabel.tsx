/** What kind of note it is, and the menu that turns it into another. */
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel, classLabelWithUnit } from "#model/objects/classLabels.ts"
import { isCustomClass, otherNoteClasses } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { templateKeyOf } from "#model/objects/templateKeys.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { valueClass } from "./PropertyGrid.tsx"

interface ClassLabelProps {
  readonly object: ObjectRecord
  /** Standing alone in a line, where nothing else shows that it can be pressed. */
  readonly outlined?: boolean
}

/**
 * Takes the class of the object and asks which others it can become: with none it draws plain
 * text, otherwise a button with a menu. Choosing an entry writes objectClassId alone and passes no
 * properties along.
 */
export const ClassLabel = ({ object, outlined = false }: ClassLabelProps) => {
  const { id, objectClassId: classId, properties } = object
  const targets = otherNoteClasses(classId)
  // The separator goes above this class. With targets A, B and C, where C is the first custom one,
  // it stands between B and C. If the first target is already custom, its index is 0 and no
  // separator is drawn.
  const firstOwn = targets.find(isCustomClass)
  // The name follows the template key, which is derived from the properties as well as the class,
  // so a changed property may change it.
  const type = classLabelWithUnit(templateKeyOf(classId, properties))
  const look = classNames(valueClass, outlined && "min-h-6 border border-border px-2")
  // Shared by both branches below, so the text and the button show the same.
  const content = (
    <>
      <ClassIcon classId={classId} className={classNames("size-3.5", classIconColor(classId))} />
      {type}
    </>
  )
  // No button here, since a menu without targets would open on its heading alone.
  if (!targets.length) {
    return (
      <span data-value="" className={look}>
        {content}
      </span>
    )
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <button
          type="button"
          aria-label={translate("objectHeader.changeType", { type })}
          className={classNames(look, "hover:bg-accent aria-expanded:bg-accent")}
        >
          {content}
        </button>
      </MenuTrigger>
      <MenuContent>
        <MenuLabel>{translate("objectHeader.convertTo")}</MenuLabel>
        {targets.flatMap((target, index) => [
          index > 0 && target === firstOwn && <MenuSeparator key="separator" />,
          <MenuItem
            key={target}
            data-convert-target={target}
            onSelect={() => void updateObjectFields(id, { objectClassId: target })}
          >
            <ClassIcon classId={target} className={classIconColor(target)} />
            {classLabel(target)}
          </MenuItem>,
        ])}
      </MenuContent>
    </Menu>
  )
}
