import { Check, ExternalLink, Link } from "lucide-react"
import { useEffect, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"

const copiedMs = 1500

interface CopyLinkButtonProps {
  readonly url: string
  readonly label: MessageKey
}

/** Says itself for a moment that the link has been copied. */
export const CopyLinkButton = ({ url, label }: CopyLinkButtonProps) => {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), copiedMs)
    return () => clearTimeout(timer)
  }, [isCopied])
  return (
    <IconButton
      size="sm"
      label={translate(isCopied ? "mediaBlock.linkCopied" : label)}
      data-copied={isCopied ? "" : undefined}
      onClick={async () => setCopied(await copyText(url))}
    >
      {isCopied ? <Check aria-hidden /> : <Link aria-hidden />}
    </IconButton>
  )
}

export const openInBrowser = (url: string): void => {
  window.open(url, "_blank", "noopener,noreferrer")
}

export const OpenInBrowserButton = ({ url }: { readonly url: string }) => (
  <IconButton
    size="sm"
    label={translate("mediaBlock.openInBrowser")}
    onClick={() => openInBrowser(url)}
  >
    <ExternalLink aria-hidden />
  </IconButton>
)
