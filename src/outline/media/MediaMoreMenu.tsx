/*
 * Draws the menu of a file: opening it, downloading it, copying its name, and then the rows of the
 * caller. It is built on a general menu behind a button with an ellipsis, which cancels the
 * default move of the focus when it closes.
 */
import { Copy, Download, Ellipsis, ExternalLink } from "lucide-react"
import type { ReactNode } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"

/** Further members mark the button. */
export const MoreMenu = ({ children, ...marks }: { readonly children: ReactNode }) => (
  <Menu>
    <MenuTrigger asChild>
      <IconButton size="sm" label={translate("topBar.more")} {...marks}>
        <Ellipsis aria-hidden />
      </IconButton>
    </MenuTrigger>
    <MenuContent align="end" onCloseAutoFocus={event => event.preventDefault()}>
      {children}
    </MenuContent>
  </Menu>
)

interface MediaMoreMenuProps {
  /** Empty while the file can't be read. */
  readonly src: string
  /**
   * Serves as the suggested name of the download and as the text to copy.
   */
  readonly name: string
  /**
   * Stand after the fixed rows, in the same menu.
   */
  readonly children?: ReactNode
}

/** What can be done with a file; the children are further rows. */
export const MediaMoreMenu = ({ src, name, children }: MediaMoreMenuProps) => {
  // Opening and downloading need an address: while `src` is empty their rows are disabled and
  // their links have no `href`, because an empty one would point to the present page.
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
