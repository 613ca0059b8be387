/*
 * Wraps the emoji picker's dynamic import in a lazy component, whose fallback is a translated
 * status text in a box 320 pixels wide and 340 high.
 */
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { translate } from "#model/i18n/translate.ts"
import type { EmojiPickerProps } from "./EmojiPicker.tsx"

export const LazyEmojiPicker = lazyComponentKeepLoaded<EmojiPickerProps>(
  async () => (await import("./EmojiPicker.tsx")).EmojiPicker,
  () => (
    <p role="status" className="grid h-[340px] w-[320px] place-items-center text-muted-foreground">
      {translate("graphTools.loadingView")}
    </p>
  ),
)
