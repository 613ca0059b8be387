/*
 * Offers two small buttons for a link, one that copies the address and one that opens it in the
 * browser.
 */
import { ExternalLink, Link } from "lucide-react"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { openInBrowser } from "#shared/lib/openInBrowser.ts"
import { CopyButton } from "./CopyButton.tsx"

interface CopyLinkButtonProps {
  readonly url: string
  readonly label: MessageKey
}

/**
 * The state of the check mark lives in `CopyButton`. A caller chooses the label before copying;
 * the one afterwards is fixed.
 */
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
