/** The page has no button for it where a shell draws the head of a note. */
import { createRoot, type Root } from "react-dom/client"
import { loadedObject } from "#data/objects/findObjects.ts"
import { LazyEmojiPicker } from "#editor/emoji/EmojiPopover.tsx"
import { translate } from "#model/i18n/translate.ts"
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { writeWhileLive } from "#objects/header/writeWhileLive.ts"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"

/**
 * Shared by all openings and created at the first one.
 */
let root: Root | null = null

/**
 * The new root gets no context from the page's own tree, so the picker is rendered inside a
 * TooltipProvider of its own.
 */
const addRoot = (): Root => {
  const element = document.createElement("div")
  document.body.append(element)
  return createRoot(element)
}

export const pickIcon = (objectId: string): void => {
  const object = loadedObject(objectId)
  // A note in the trash can't be given an icon, so no dialog appears for it.
  if (!object || !isLive(object)) return
  root ??= addRoot()
  // Rendering null removes the dialog but keeps the root usable; after an unmount it couldn't
  // render again.
  const close = () => root?.render(null)
  const choose = async (icon: string | undefined) => {
    // Closes only once the icon is written, and otherwise leaves the dialog open.
    if (await writeWhileLive(objectId, { icon })) close()
  }
  const title = translate("iconCover.chooseIcon")
  root.render(
    <TooltipProvider delay={0}>
      <Dialog open onOpenChange={close}>
        <DialogContent plain title={title} className="w-auto!">
          <LazyEmojiPicker
            title={title}
            remove={readIcon(object) ? translate("iconCover.remove") : null}
            onSelect={icon => void choose(icon)}
          />
        </DialogContent>
      </Dialog>
    </TooltipProvider>,
  )
}
