/**
 * Copying, cutting and pasting while blocks are selected. The code for the clipboard's formats is
 * loaded after the first note; earlier events wait for it.
 */
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { moduleFailure } from "#model/i18n/LazyBoundary.tsx"
import { translate } from "#model/i18n/translate.ts"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { type SelectedBlocks, selectedBlocks } from "./selectedBlocks.ts"

type Formats = typeof import("./selectionClipboard.ts")

let formats: Formats | null = null

const load = async (): Promise<Formats> => {
  formats = await import("./selectionClipboard.ts")
  return formats
}

registerPreload(load)

const repeatOnceLoaded = async (type: string, clipboard: DataTransfer): Promise<void> => {
  const { pasteAfterSelected } = await load()
  const selected = selectedBlocks()
  // The clipboard can only be written within a browser event, so the command is run again to get
  // one.
  if (type !== "paste") document.execCommand(type)
  else if (selected) pasteAfterSelected(selected, clipboard)
}

/** Returns whether the event was handled. */
export const runClipboardEvent = (
  type: string,
  selected: SelectedBlocks,
  clipboard: DataTransfer,
): boolean => {
  if (!formats) {
    repeatOnceLoaded(type, copyOfClipboard(clipboard)).catch(async error => {
      console.error(error)
      showErrorToast(translate(await moduleFailure()))
    })
    return true
  }
  if (type === "paste") return formats.pasteAfterSelected(selected, clipboard)
  if (type === "cut") formats.cutSelected(selected, clipboard)
  else formats.copySelected(selected, clipboard)
  return true
}
