/*
 * Offers small buttons and menus for media blocks: copying a text or a link, opening a link, and a
 * menu for a file. The copy button keeps its own short-lived state, and the link button is the
 * same button with a fixed icon and message. The file menu fills the general menu with its own
 * rows and lets those of the caller follow.
 */
import { Check, Copy, Download, Ellipsis, ExternalLink, Link, type LucideIcon } from "lucide-react"
import { type ReactNode, useEffect, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { openInBrowser } from "#shared/lib/platform.ts"

/**
 * How long the check mark stays, in milliseconds.
 */
const copiedMs = 1500

interface CopyButtonProps {
  readonly text: string
  readonly icon: LucideIcon
  readonly label: MessageKey
  /**
   * The label while the check mark is shown; `label` stands before and after.
   */
  readonly copied: MessageKey
}

/** A copy button that briefly says that the text was copied. */
export const CopyButton = ({ text, icon: Icon, label, copied }: CopyButtonProps) => {
  // Takes the result of `copyText`, so the mark waits for the copying to finish and doesn't appear
  // when that yields false.
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), copiedMs)
    // Also runs on unmount, so no timer outlives the button.
    return () => clearTimeout(timer)
  }, [isCopied])
  return (
    <IconButton
      size="sm"
      label={translate(isCopied ? copied : label)}
      data-copied={isCopied ? "" : undefined}
      onClick={async () => setCopied(await copyText(text))}
    >
      {isCopied ? <Check aria-hidden /> : <Icon aria-hidden />}
    </IconButton>
  )
}

interface CopyLinkButtonProps {
  readonly url: string
  readonly label: MessageKey
}

export const CopyLinkButton = ({ url, label }: CopyLinkButtonProps) => (
  <CopyButton text={url} icon={Link} label={label} copied="mediaBlock.linkCopied" />
)

export const OpenInBrowserButton = ({ url }: { readonly url: string }) => (
  <IconButton
    size="sm"
    label={translate("mediaBlock.openInBrowser")}
    onClick={() => openInBrowser(url)}
  >
    <ExternalLink aria-hidden />
  </IconButton>
)

/** Further props are attributes of the button. */
export const MoreMenu = ({ children, ...marks }: { readonly children: ReactNode }) => (
  <Menu>
    <MenuTrigger asChild>
      <IconButton size="sm" label={translate("topBar.more")} {...marks}>
        <Ellipsis aria-hidden />
      </IconButton>
    </MenuTrigger>
    <MenuContent align="end">{children}</MenuContent>
  </Menu>
)

interface MediaMoreMenuProps {
  /** Empty until the file can be read. */
  readonly src: string
  /**
   * Both the name suggested for the download and the text that the copy row puts on the clipboard.
   */
  readonly name: string
  readonly children?: ReactNode
}

/** The menu of a file; `children` are additional rows. */
export const MediaMoreMenu = ({ src, name, children }: MediaMoreMenuProps) => {
  // An empty `src` becomes undefined, which leaves the `href` out; an empty `href` would lead to
  // the present page. The copy row needs only the name and therefore stays enabled without an
  // address.
  return (
    <MoreMenu>
      <MenuItem asChild disabled={!src}>
        <a href={src || undefined} target="_blank" rel="noopener noreferrer">
          <ExternalLink aria-hidden />
          {translate("mediaBlock.open")}
        </a>
      </MenuItem>
      <MenuItem asChild disabled={!src}>
        <a href={src || undefined} download={name}>
          <Download aria-hidden />
          {translate("mediaBlock.download")}
        </a>
      </MenuItem>
      <MenuItem onSelect={() => void copyText(name, translate("mediaBlock.linkCopied"))}>
        <Copy aria-hidden />
        {translate("mediaBlock.copyFileName")}
      </MenuItem>
      {children}
    </MoreMenu>
  )
}
