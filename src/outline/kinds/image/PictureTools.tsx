/*
 * Supplies the controls around a picture: the source label, the copy buttons, the floating toolbar
 * and the context menu. They all work from the same pair of block props and web address, and a
 * missing address means a stored file, for which the link actions are left out. Copying from the
 * buttons or the menu goes through copyPicture, which tries the picture, then the address, and
 * tells the user the outcome in a toast.
 */
import { Copy, ExternalLink, Image, Link, Maximize2, Scaling } from "lucide-react"
import type { RefObject } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { copyImageAsPng } from "#data/assets/copyImageAsPng.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { shortUrl } from "#model/links/httpUrl.ts"
import { localImageInfo } from "#model/links/mediaFiles.ts"
import { CopyLinkButton, OpenInBrowserButton } from "#outline/media/MediaButtons.tsx"
import { useIsSmallFrame } from "#outline/media/mediaTools.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { MenuItem, type MenuPoint, MenuSeparator, PointMenu } from "#shared/controls/Menu.tsx"
import { openInBrowser } from "#shared/lib/platform.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

/** Copies the picture. Some sites don't allow that; then its address is copied. */
const copyPicture = async (
  props: BlockProps | undefined,
  url: string | undefined,
): Promise<void> => {
  try {
    // The given url replaces the src of the block, also when it is undefined, so a stored file is
    // copied without a web address.
    await copyImageAsPng({ ...props, src: url })
    showToast(translate("mediaBlock.imageCopied"))
  } catch {
    try {
      // A stored file has no address to fall back on. The throw leads to the inner catch, the same
      // end as a clipboard that refuses the text, so both show the error toast.
      if (!url) throw new Error("nothing to copy instead")
      await navigator.clipboard.writeText(url)
      showToast(translate("mediaBlock.imageCopiedLinkInstead"))
    } catch {
      showErrorToast(translate("mediaBlock.imageCopyFailed"))
    }
  }
}

/**
 * Unlike copyPicture this leaves the toast to copyText, which gets its wording here.
 */
const copyPictureLink = (url: string): Promise<boolean> =>
  copyText(url, translate("mediaBlock.linkCopiedToast"))

/**
 * The props stay needed for web pictures too, as copyPicture passes them on together with the
 * address.
 */
interface PictureSource {
  readonly props: BlockProps | undefined
  /** The address of a picture from the web. */
  readonly url: string | undefined
}

/** The address of a picture from the web, as a label on it. */
export const PictureSourceLabel = ({ props, url }: PictureSource) =>
  url ? (
    <span className="media-source" title={url} data-image-url={url}>
      <Link aria-hidden />
      <span>{shortUrl(url)}</span>
    </span>
  ) : (
    <span className="media-source" data-image-local="">
      <Image aria-hidden />
      <span>{[translate("mediaBlock.localImage"), ...localImageInfo(props)].join(" · ")}</span>
    </span>
  )

/** Used by the toolbar and by the dialog. */
export const CopyPictureButtons = ({ props, url }: PictureSource) => (
  <>
    <IconButton
      size="sm"
      data-copy-image=""
      label={translate("mediaBlock.copyImage")}
      onClick={() => void copyPicture(props, url)}
    >
      <Copy aria-hidden />
    </IconButton>
    {url && <CopyLinkButton url={url} label="mediaBlock.copyLink" />}
  </>
)

interface PictureToolsProps extends PictureSource {
  /**
   * The element that useIsSmallFrame measures to decide whether the toolbar is marked as compact.
   */
  readonly frame: RefObject<HTMLElement | null>
  /** Shows the tools even when the pointer isn't over the picture. */
  readonly isShown: boolean
  readonly onEnlarge: () => void
  /** Resets the width; undefined while the picture has its natural size. */
  readonly onNaturalSize: (() => void) | undefined
}

/**
 * After the named props are taken out, source holds props and url and is handed on whole to the
 * label and the buttons. The call of useIsSmallFrame among the attributes is a hook, so it must
 * not move into a condition.
 */
export const PictureTools = ({
  frame,
  isShown,
  onEnlarge,
  onNaturalSize,
  ...source
}: PictureToolsProps) => (
  <div
    role="toolbar"
    aria-label={translate("mediaBlock.image")}
    data-image-toolbar=""
    data-compact={useIsSmallFrame(frame) ? "" : undefined}
    data-shown={isShown ? "" : undefined}
    className="media-tools floating"
  >
    <PictureSourceLabel {...source} />
    <CopyPictureButtons {...source} />
    {source.url && <OpenInBrowserButton url={source.url} />}
    <IconButton size="sm" label={translate("mediaBlock.viewLarger")} onClick={onEnlarge}>
      <Maximize2 aria-hidden />
    </IconButton>
    {onNaturalSize && (
      <IconButton size="sm" label={translate("mediaBlock.originalSize")} onClick={onNaturalSize}>
        <Scaling aria-hidden />
      </IconButton>
    )}
  </div>
)

interface PictureMenuProps extends PictureSource {
  /**
   * Where the user opened the menu, in window coordinates. ImageBlock starts with null and sets it
   * back to null in onClose.
   */
  readonly at: MenuPoint | null
  readonly onClose: () => void
  readonly onEnlarge: () => void
}

/**
 * The two link entries appear only with a web address; copying and enlarging are offered for
 * stored files as well.
 */
export const PictureMenu = ({ props, url, at, onClose, onEnlarge }: PictureMenuProps) => (
  <PointMenu at={at} onClose={onClose} data-image-menu="">
    <MenuItem data-image-menu="copy" onSelect={() => void copyPicture(props, url)}>
      <Copy aria-hidden />
      {translate("mediaBlock.copyImage")}
    </MenuItem>
    {url && (
      <>
        <MenuItem data-image-menu="copyLink" onSelect={() => void copyPictureLink(url)}>
          <Link aria-hidden />
          {translate("mediaBlock.copyLink")}
        </MenuItem>
        <MenuItem data-image-menu="open" onSelect={() => openInBrowser(url)}>
          <ExternalLink aria-hidden />
          {translate("mediaBlock.openInBrowser")}
        </MenuItem>
      </>
    )}
    <MenuSeparator />
    <MenuItem data-image-menu="view" onSelect={onEnlarge}>
      <Maximize2 aria-hidden />
      {translate("mediaBlock.viewLarger")}
    </MenuItem>
  </PointMenu>
)
