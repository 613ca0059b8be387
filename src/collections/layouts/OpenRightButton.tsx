/*
 * Draws a small icon button that opens an object in the panel, given nothing but its id.
 */
import { PanelRightOpen } from "lucide-react"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"

interface OpenRightButtonProps {
  readonly object: Pick<ObjectRecord, "id">
  readonly className?: string
}

export const OpenRightButton = ({ object, className }: OpenRightButtonProps) => (
  <IconButton
    size="sm"
    label={translate("notesDb.openRight")}
    className={classNames("row-action", className)}
    onClick={event => {
      // Both calls matter when the button sits inside a link or a clickable row: the first stops
      // the browser's own action, the next keeps outer handlers from opening the object too.
      event.preventDefault()
      event.stopPropagation()
      openInPanel(object.id)
    }}
  >
    <PanelRightOpen aria-hidden className="size-3.5" />
  </IconButton>
)
