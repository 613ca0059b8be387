import type { ComponentProps } from "react"
import { PopoverContent } from "#shared/controls/Popover.tsx"
import type { EmojiPickerProps } from "./EmojiPicker.tsx"
import { LazyEmojiPicker } from "./LazyEmojiPicker.tsx"

type EmojiPopoverProps = EmojiPickerProps & { readonly title: string } & Pick<
    ComponentProps<typeof PopoverContent>,
    "onCloseAutoFocus" | "align"
  >

/** The content of a popover from which an emoji is picked. */
export const EmojiPopover = ({ onCloseAutoFocus, align, ...picker }: EmojiPopoverProps) => (
  <PopoverContent
    label={picker.title}
    className="w-auto overflow-hidden! p-0!"
    {...(onCloseAutoFocus && { onCloseAutoFocus })}
    {...(align && { align })}
  >
    <LazyEmojiPicker {...picker} />
  </PopoverContent>
)
