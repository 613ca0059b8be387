import type { ComponentProps } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { classLabel } from "#model/objects/classLabels.ts"
import { MenuItem } from "#shared/controls/Menu.tsx"

interface ClassMenuItemsProps extends Omit<ComponentProps<typeof MenuItem>, "onSelect"> {
  readonly classIds: readonly string[]
  readonly onChoose: (classId: string) => void
}

/** The types that something new may have. */
export const ClassMenuItems = ({ classIds, onChoose, ...item }: ClassMenuItemsProps) =>
  classIds.map(id => (
    // A field for the title opens once the menu has given the focus back.
    <MenuItem key={id} onSelect={() => setTimeout(() => onChoose(id))} {...item}>
      <ClassIcon classId={id} className={classIconColor(id)} />
      {classLabel(id)}
    </MenuItem>
  ))
