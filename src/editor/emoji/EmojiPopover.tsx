/*
 * Shows the emoji picker inside a popover. The picker's module comes through a dynamic import,
 * with a loading view of fixed size given as its placeholder.
 */
import type { ComponentProps } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { LoadingView } from "#shared/controls/Placeholders.tsx"
import { PopoverContent } from "#shared/controls/Popover.tsx"
import type { EmojiPickerProps } from "./EmojiPicker.tsx"

export const LazyEmojiPicker = lazyComponentKeepLoaded<EmojiPickerProps>(
  async () => (await import("./EmojiPicker.tsx")).EmojiPicker,
  () => <LoadingView className="h-[340px] w-[320px] content-start p-4" />,
)

type EmojiPopoverProps = EmojiPickerProps & { readonly title: string } & Pick<
    ComponentProps<typeof PopoverContent>,
    "onCloseAutoFocus" | "align"
  >

/**
 * The title names the popover and also stays among the picker's own props. The two options are
 * spread only when set, so neither is passed as an explicit undefined.
 */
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
