/*
 * Copies a picture or its link to the clipboard and reports the result in a toast. A picture that
 * can't be copied is replaced by its address where it has one.
 */
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { copyImageAsPng } from "#data/assets/copyImageAsPng.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

/** Sites may keep their pictures from being read; then the address is copied. */
export const copyPicture = async (
  props: BlockProps | undefined,
  url: string | undefined,
): Promise<void> => {
  try {
    await copyImageAsPng({ ...props, src: url })
    showToast(translate("mediaBlock.imageCopied"))
  } catch {
    try {
      // Without an address this jumps to the inner catch, so the user sees the failure toast.
      if (!url) throw new Error("nothing to copy instead")
      await navigator.clipboard.writeText(url)
      showToast(translate("mediaBlock.imageCopiedLinkInstead"))
    } catch {
      showErrorToast(translate("mediaBlock.imageCopyFailed"))
    }
  }
}

export const copyPictureLink = (url: string): Promise<boolean> =>
  copyText(url, translate("mediaBlock.linkCopiedToast"))
