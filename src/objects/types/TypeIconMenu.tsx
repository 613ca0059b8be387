/*
 * Draws the icon of a note type in a square box and, for a custom type, turns that box into the
 * button of a popover with a grid of icons and a grid of colours. A pick in either grid goes
 * through one setter, which hands editClass a function that changes just the picked field. No
 * choice is kept in local state: the pressed icon is looked up by the type's id and the chosen
 * colour comes from the definition passed in.
 */
import {
  ClassIcon,
  classIconChoices,
  classIconColor,
  classIconName,
  classIcons,
} from "#core/navigation/classLooks/classAppearance.tsx"
import { editClass } from "#data/objects/classes.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { ColorGrid } from "../classEditor/ColorGrid.tsx"

const boxClass = "grid size-11 flex-none place-items-center rounded-lg bg-meta shadow-selected"

/** The icon of a type; for the user's own also the way to another icon and colour. */
export const TypeIconMenu = ({ def }: { readonly def: ClassDefinition }) => {
  const { id, custom } = def
  const iconColor = classIconColor(id)
  const icon = <ClassIcon classId={id} className={`size-5 ${iconColor}`} />
  // A built-in type gets the same box and icon, but no button. The component calls no hooks, so it
  // may return early here.
  if (!custom) return <span className={boxClass}>{icon}</span>
  const label = translate("objectTypes.iconAndColor")
  // The look is laid over the definition that editClass passes in, not over the one from this
  // render. Picking a colour therefore keeps the icon, and the other way round.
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
        <div className="grid grid-cols-8 gap-0.5">
          {classIconChoices.map(name => {
            // The capital letter matters: JSX would take a lowercase name for an HTML element.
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
