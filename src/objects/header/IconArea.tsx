/*
 * Shows an object's icon and offers buttons for adding an icon or a cover. The icon and the button
 * for adding one are alternatives that open the same emoji popover, whose choice is written to the
 * object. An object that isn't live gets its icon as plain text, without buttons.
 */
import { ImagePlus, SmilePlus } from "lucide-react"
import { type ReactNode, useState } from "react"
import { EmojiPopover } from "#editor/emoji/EmojiPopover.tsx"
import { translate } from "#model/i18n/translate.ts"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Popover, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { randomPresetCover, writeWhileLive } from "./iconAndCoverWrites.ts"

interface IconAreaProps {
  readonly object: ObjectRecord
  readonly hasCover: boolean
}

/** The page's emoji and, under the pointer, what a page without one can be given. */
export const IconArea = ({ object, hasCover }: IconAreaProps) => {
  const icon = readIcon(object) ?? null
  const [isOpen, setOpen] = useState(false)
  // Comes after the state hook, since React needs the same hooks in each render, also when the
  // object stops being live while it is shown.
  if (!isLive(object)) {
    return (
      <>
        {icon && <span className="page-icon on-cover">{icon}</span>}
        <div className="head-actions" />
      </>
    )
  }
  // The popover closes only when the write reports success; otherwise it stays open for another
  // choice.
  const choose = async (icon: string | undefined) => {
    if (await writeWhileLive(object.id, { icon })) setOpen(false)
  }
  // Wraps either the icon or the button for adding one. Just one of them is rendered at a time, so
  // the popover has a single trigger.
  const trigger = (children: ReactNode) => <PopoverTrigger asChild>{children}</PopoverTrigger>
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {icon &&
        trigger(
          <button
            type="button"
            aria-label={translate("iconCover.chooseIcon")}
            className="page-icon on-cover rounded-lg"
          >
            {icon}
          </button>,
        )}
      <div className="head-actions" data-app-hide="">
        {!icon &&
          trigger(
            <Button look="quiet" size="sm">
              <SmilePlus aria-hidden />
              {translate("iconCover.addIcon")}
            </Button>,
          )}
        {!hasCover && (
          <Button look="quiet" size="sm" onClick={() => void randomPresetCover(object.id)}>
            <ImagePlus aria-hidden />
            {translate("iconCover.addCover")}
          </Button>
        )}
      </div>
      <EmojiPopover
        title={translate("iconCover.chooseIcon")}
        remove={icon && translate("iconCover.remove")}
        onSelect={chosen => void choose(chosen)}
      />
    </Popover>
  )
}
