import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import {
  PopupRoot,
  PopupTrigger,
  type PopupTriggerProps,
  usePopup,
  usePopupWanted,
} from "./lentTrigger.tsx"
import type { PopoverContentProps } from "./PopoverLayer.tsx"

const PopoverLayer = lazyComponentKeepLoaded(
  async () => (await import("./PopoverLayer.tsx")).PopoverLayer,
)

export const Popover = PopupRoot

export const PopoverTrigger = (props: PopupTriggerProps) => (
  <PopupTrigger kind="dialog" {...props} />
)

export const PopoverContent = (props: PopoverContentProps) => {
  const popup = usePopup()
  return usePopupWanted(popup) && <PopoverLayer popup={popup} {...props} />
}
