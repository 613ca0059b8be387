/*
 * Draws an icon button that copies a text and, if that worked, shows a check mark and another
 * label for a moment. The result of `copyText` sets the state, and the state starts the timer that
 * takes it back.
 */
import { Check, type LucideIcon } from "lucide-react"
import { useEffect, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"

const copiedMs = 1500

interface CopyButtonProps {
  readonly text: string
  readonly icon: LucideIcon
  readonly label: MessageKey
  readonly copied: MessageKey
}

/** Says itself for a moment that the text has been copied. */
export const CopyButton = ({ text, icon: Icon, label, copied }: CopyButtonProps) => {
  const [isCopied, setCopied] = useState(false)
  // A second press while the mark is shown sets the same state, so the effect doesn't run again
  // and the time isn't extended.
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), copiedMs)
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
